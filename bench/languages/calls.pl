use strict; no warnings 'recursion';
sub fib { my ($n) = @_; return $n < 2 ? $n : fib($n - 1) + fib($n - 2) }
sub ackermann {
    my ($m, $n) = @_;
    return $n + 1 if $m == 0;
    return ackermann($m - 1, 1) if $n == 0;
    return ackermann($m - 1, ackermann($m, $n - 1));
}
sub is_even { my ($n) = @_; return $n == 0 ? 1 : is_odd($n - 1) }
sub is_odd { my ($n) = @_; return $n == 0 ? 0 : is_even($n - 1) }

my $even = 0;
for my $i (0 .. 19999) { $even += is_even($i % 100) }
print fib(32), " ", ackermann(2, 700), " ", $even, "\n";
