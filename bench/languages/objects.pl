use strict;
package Account;
sub new { my ($class) = @_; return bless {balance => 0, entries => 0}, $class }
sub deposit {
    my ($self, $amount) = @_;
    $self->{balance} += $amount - $self->fee($amount);
    $self->{entries}++;
}
sub balance { my ($self) = @_; return $self->{balance} }
sub entries { my ($self) = @_; return $self->{entries} }

package Free;
our @ISA = ('Account');
sub fee { my ($self, $amount) = @_; return 0 }

package Costly;
our @ISA = ('Account');
sub new { my ($class, $percent) = @_; my $self = Account::new($class); $self->{percent} = $percent; return $self }
sub fee { my ($self, $amount) = @_; return $amount >= 100 ? $self->{percent} : 1 }

package main;
my @accounts = (Free->new, Costly->new(2), Costly->new(5));
for my $i (0 .. 1499999) { $accounts[$i % 3]->deposit($i % 200) }
for my $account (@accounts) { print $account->balance, " ", $account->entries, "\n" }
