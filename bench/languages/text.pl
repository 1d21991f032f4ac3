use strict;
my $line = 'The Quick brown fox jumps over the lazy dog, and NOBODY knows why; the end.';
my %counts;
my $length = 0;
for my $i (0 .. 39999) {
    my $plain = lc($line . ' Line ' . $i % 1000);
    $plain =~ tr/,;.//d;
    my @words = split / /, $plain;
    for my $word (@words) {
        if (exists $counts{$word}) { $counts{$word}++ } else { $counts{$word} = 1 }
    }
    $length += length join '-', @words;
}
my $report = '';
for my $word (sort keys %counts) { $report .= sprintf "%s: %d\n", $word, $counts{$word} }
print length $report, " $length ", substr $report, -20;
