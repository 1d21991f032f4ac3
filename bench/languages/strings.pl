use strict;
sub rotate {
    my ($text, $by) = @_;
    my $rotated = '';
    my $length = length $text;
    for (my $i = 0; $i < $length; $i++) {
        my $byte = ord substr($text, $i, 1);
        $byte = ($byte - 97 + $by) % 26 + 97 if $byte >= 97 && $byte <= 122;
        $rotated .= chr $byte;
    }
    return $rotated;
}

my $text = '';
for my $i (0 .. 29999) { $text .= 'item ' . $i . ' of the list, ' }
my $secret = rotate($text, 13);
my $sum = 0;
for (my $i = 0; $i + 8 < length $secret; $i += 3) { $sum += $i % 7 if substr($secret, $i, 4) lt 'gur ' }
print length $secret, " $sum ", rotate(substr($secret, 0, 12), 13) eq substr($text, 0, 12) ? 'same' : 'other', "\n";
