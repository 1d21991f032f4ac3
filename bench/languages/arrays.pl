use strict;
sub primes {
    my ($limit) = @_;
    my @composite;
    for my $i (0 .. $limit) { push @composite, 0 }
    my $count = 0;
    for my $i (2 .. $limit) {
        next if $composite[$i];
        $count++;
        for (my $j = $i * $i; $j <= $limit; $j += $i) { $composite[$j] = 1 }
    }
    return $count;
}

sub matrix {
    my ($size, $seed) = @_;
    my @rows;
    for my $i (0 .. $size - 1) {
        my @row;
        for my $j (0 .. $size - 1) { push @row, ($i * $seed + $j) % 10 }
        push @rows, \@row;
    }
    return \@rows;
}

sub multiply {
    my ($a, $b, $size) = @_;
    my @product;
    for my $i (0 .. $size - 1) {
        my $row = $a->[$i];
        my @sums;
        for my $j (0 .. $size - 1) {
            my $sum = 0;
            for my $k (0 .. $size - 1) { $sum += $row->[$k] * $b->[$k][$j] }
            push @sums, $sum;
        }
        push @product, \@sums;
    }
    return \@product;
}

my $size = 120;
my $product = multiply(matrix($size, 3), matrix($size, 7), $size);
my $trace = 0;
for my $i (0 .. $size - 1) { $trace += $product->[$i][$i] }
print primes(1000000), " $trace\n";
