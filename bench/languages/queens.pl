use strict;
sub place {
    my ($row, $size, $columns, $rising, $falling) = @_;
    return 1 if $row == $size;
    my $count = 0;
    for my $column (0 .. $size - 1) {
        my $up = $row + $column;
        my $down = $row - $column + $size;
        next if $columns->[$column] || $rising->[$up] || $falling->[$down];
        $columns->[$column] = $rising->[$up] = $falling->[$down] = 1;
        $count += place($row + 1, $size, $columns, $rising, $falling);
        $columns->[$column] = $rising->[$up] = $falling->[$down] = 0;
    }
    return $count;
}

my $size = 11;
print place(0, $size, [(0) x (2 * $size)], [(0) x (2 * $size)], [(0) x (2 * $size)]), "\n";
