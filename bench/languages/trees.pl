use strict;
sub grow {
    my ($depth) = @_;
    my $tree = {};
    if ($depth > 0) {
        $tree->{left} = grow($depth - 1);
        $tree->{right} = grow($depth - 1);
    }
    return $tree;
}
sub size { my ($tree) = @_; return $tree->{left} ? 1 + size($tree->{left}) + size($tree->{right}) : 1 }

my $kept = grow(16);
my $sum = 0;
for (my $depth = 4; $depth <= 16; $depth += 4) {
    for my $i (1 .. 1 << 16 - $depth) { $sum += size(grow($depth)) }
}
print size($kept), " $sum\n";
