# Makes the page that "User Support" opens: perl tools/guide.pl PAGE. It is a single file with all pictures, because
# browsers from Flatpak can't read the files beside it. It can also be copied to a phone.
#
# This needs no package that an older version hasn't installed, because an update must also work without the Internet.
# So it reads the Markdown by itself, as far as these files use it. tests/house_rules.py compares the result with that
# of a complete reader.
use v5.36;
use open qw(:std :encoding(UTF-8));
use File::Basename;
use File::Spec;
use MIME::Base64;

sub read_file ($name, $layer = '')
{
    open my $file, "<$layer", $name or die "$name: $!\n";
    local $/ = undef;
    return <$file>;
}

sub escape ($text)
{
    my %names = ('&' => '&amp;', '<' => '&lt;', '>' => '&gt;', '"' => '&quot;');
    return $text =~ s/([&<>"])/$names{$1}/gr;
}

# Links between the files become links within the page. Each file is a section with its name.
sub link_to ($target)
{
    return $target =~ s/^[^:#]*\.md#/#/r =~ s/^(?:[^:#]*\/)?([^:#\/]*)\.md$/#$1/r;
}

sub picture ($name, $description)
{
    my $type = $name =~ /\.svg$/ ? 'svg+xml' : 'png';
    my $content = encode_base64(read_file('docs/pictures/' . basename($name), ':raw'), '');
    return "<img src=\"data:image/$type;base64,$content\" alt=\"" . ($description =~ s/\n/ /gr) . '" />';
}

# Returns the HTML of a text within a paragraph, heading or cell.
sub inline ($text)
{
    my @codes;
    $text = escape($text) =~ s/`([^`]+)`/push @codes, $1; "`$#codes`"/ger;
    $text =~ s/!\[([^]]*)\]\(([^)]*)\)/picture($2, $1)/ge;
    $text =~ s/\[([^]]*)\]\(([^)]*)\)/'<a href="' . link_to($2) . "\">$1<\/a>"/ge;
    $text =~ s/\*\*(.+?)\*\*/<strong>$1<\/strong>/gs;
    return $text =~ s/`(\d+)`/<code>$codes[$1]<\/code>/gr;
}

sub row ($cell, $line)
{
    return '<tr>' . join('', map { "<$cell>" . inline($_) . "</$cell>" } $line =~ /\| (.*?) (?=\|)/g) . "</tr>\n";
}

# Returns the HTML of whole paragraphs, lists, tables and so on. In a tight list, paragraphs have no tags.
sub blocks ($text, $is_tight = 0)
{
    my $html = '';
    while ($text =~ s/^\n*(?=.)//) {
        if ($text =~ s/^(#+) (.*)\n//) {
            my ($level, $heading) = (length $1, $2);
            # Links name a heading by its text in lower case, without punctuation, and with "-" for blanks.
            my $id = lc($heading =~ s/[^\w -]//gr) =~ tr/ /-/r;
            $html .= "<h$level id=\"$id\">" . inline($heading) . "</h$level>\n";
        }
        elsif ($text =~ s/^((?:\n* {4}.*\n)+)//) {
            $html .= '<pre><code>' . escape($1 =~ s/^ {4}//gmr) . "</code></pre>\n";
        }
        elsif ($text =~ s/^(\|.*\n)\|[-|]*\n((?:\|.*\n)+)//) {
            my ($head, $body) = ($1, $2);
            $html .= '<table><thead>' . row('th', $head) . '</thead><tbody>';
            $html .= row('td', $_) for split /\n/, $body;
            $html .= "</tbody></table>\n";
        }
        elsif ($text =~ /^(-|\d+\.) /) {
            my ($tag, $mark, $indent) = $1 eq '-' ? ('ul', '- ', '  ') : ('ol', '\d+\. ', '   ');
            my $item = qr/$mark(.*\n(?:\n*$indent.*\n)*)/;
            $text =~ s/^((?:\n*$item)+)//;
            my $list = $1;
            $html .= "<$tag>\n";
            $html .= '<li>' . blocks($_ =~ s/^$indent//gmr, $list !~ /\n\n/) . "</li>\n" for $list =~ /$item/g;
            $html .= "</$tag>\n";
        }
        else {
            $text =~ s/^((?:.+\n)+)//;
            my $paragraph = inline($1 =~ s/\n$//r);
            $html .= $is_tight ? $paragraph : "<p>$paragraph</p>\n";
        }
    }
    return $html;
}

my $page = File::Spec->rel2abs($ARGV[0]);
chdir dirname(__FILE__) . '/..';
open my $file, '>', "$page.new" or die "$page: $!\n";
print $file '<!DOCTYPE html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">',
    '<title>Guide to Tarv Network</title><style>', read_file('resources/guide.css'), "</style>\n";
for my $name ('docs/guide.md', 'README.md', 'docs/commands.md') {
    my $text = read_file($name) . "\n"; # the last line may have no end
    $text =~ s/^## For developers.*//ms; # musicians don't need the end of the README
    print $file '<section id="', basename($name, '.md'), "\">\n", blocks($text), "</section>\n";
}
close $file or die "$page: $!\n";
rename "$page.new", $page or die "$page: $!\n";
