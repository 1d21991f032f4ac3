use strict;
my ($longest, $best, $sum) = (0, 0, 0);
for my $start (1 .. 99999) {
    my $n = $start;
    my $steps = 0;
    while ($n != 1) {
        if ($n & 1) { $n = 3 * $n + 1 } else { $n >>= 1 }
        $steps++;
    }
    $sum += $steps;
    if ($steps > $longest) {
        $longest = $steps;
        $best = $start;
    }
}
print "$best $longest $sum\n";
