use strict;
my $random = 42;
my (%visits, %pages);
for my $i (1 .. 600000) {
    $random = ($random * 1103515245 + 12345) & 0x7fffffff;
    my $page = 'page' . ($random >> 8) % 50000;
    my $visitor = $random % 100003;
    if (exists $pages{$page}) { $pages{$page}++ } else { $pages{$page} = 1 }
    if (exists $visits{$visitor}) { $visits{$visitor}++ } else { $visits{$visitor} = 1 }
}
my ($busy, $most, $sum) = (0, 0, 0);
while (my ($page, $count) = each %pages) {
    $most = $count if $count > $most;
    $sum += $count * length $page;
}
while (my ($visitor, $count) = each %visits) { $busy++ if $count > 5 }
for (my $i = 0; $i < 50000; $i += 2) { delete $pages{"page$i"} }
print scalar(keys %pages), " ", scalar(keys %visits), " $busy $most $sum\n";
