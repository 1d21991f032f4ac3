use strict;
my $size = 400;
my ($inside, $total) = (0, 0);
for my $row (0 .. $size - 1) {
    my $ci = 2.0 * $row / $size - 1.0;
    for my $column (0 .. $size - 1) {
        my $cr = 2.0 * $column / $size - 1.5;
        my ($r, $i, $rr, $ii, $step) = (0.0, 0.0, 0.0, 0.0, 0);
        while ($step < 100 && $rr + $ii < 4.0) {
            $i = 2.0 * $r * $i + $ci;
            $r = $rr - $ii + $cr;
            $rr = $r * $r;
            $ii = $i * $i;
            $step++;
        }
        $inside++ if $step == 100;
        $total += $step;
    }
}
print "$inside $total\n";
