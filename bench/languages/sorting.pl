use strict;
my $random = 7;
my @people;
for my $i (0 .. 59999) {
    $random = ($random * 1103515245 + 12345) & 0x7fffffff;
    push @people, {id => $i, age => ($random >> 8) % 90, city => 'city' . ($random >> 16) % 500};
}
@people = sort {
    $a->{age} != $b->{age} ? ($a->{age} < $b->{age} ? -1 : 1)
    : $a->{city} ne $b->{city} ? ($a->{city} lt $b->{city} ? -1 : 1)
    : $a->{id} - $b->{id}
} @people;
my $sum = 0;
for my $i (0 .. 59999) { $sum = ($sum * 31 + $people[$i]{id}) % 1000000007 }
print "$people[0]{id} $people[59999]{city} $sum\n";
