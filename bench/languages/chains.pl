use strict;
package Node;
sub new { my ($class, $value, $next) = @_; return bless {value => $value, next => $next}, $class }

package main;
no warnings 'recursion';
sub reversed {
    my ($list) = @_;
    my $reversed;
    for (; $list; $list = $list->{next}) { $reversed = Node->new($list->{value}, $reversed) }
    return $reversed;
}

my $sum = 0;
for my $round (1 .. 10) {
    my $list;
    for my $i (0 .. 59999) { $list = Node->new($i, $list) }
    $list = reversed(reversed($list));
    for (my $node = $list; $node; $node = $node->{next}) { $sum = ($sum * 3 + $node->{value}) % 1000003 }
}
print "$sum\n";
