/*
 * Checks parseMarkdown from the outside, through strings. A helper folds the tree of blocks and
 * runs into one line of short tags, so that each case compares a whole message with a single
 * `toBe`. The first table of cases is about blocks, the second about the runs inside one
 * paragraph. After them come random texts, which must keep their letters or at least not throw,
 * and last very long repetitions of short pieces, which would show a parser whose time grows
 * faster than the text.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { parseMarkdown, type Block } from './blocks'
import type { Inline } from './inline'

/** As short marks: what the message would show. */
function show(value: Block | Inline | readonly (Block | Inline)[]): string {
  if (typeof value === 'string') return value
  // Arrays have no `kind`, which tells them from blocks and runs. Their parts are joined without a
  // gap, so neighbouring blocks touch in the expected strings.
  if (!('kind' in value)) return value.map(show).join('')
  switch (value.kind) {
    case 'code': return `<code>${value.text}</code>`
    case 'heading': return `<h${value.level}>${show(value.content)}</h${value.level}>`
    case 'rule': return '<hr>'
    case 'quote': return `<q>${show(value.blocks)}</q>`
    case 'table': return `<table ${value.alignments}>${[value.header, ...value.rows].map((row) => row.map(show).join('|')).join('/')}</table>`
    case 'list': {
      const items = value.items.map(({ task, first, rest }) => `<li${task ? ` ${task}` : ''}>${show(first)}${show(rest)}</li>`)
      // The tag is the start number itself: a list from 2 shows as `<2>`, so a case also proves
      // which number was kept.
      return `<${value.start ?? 'ul'}>${items.join('')}</${value.start ?? 'ul'}>`
    }
    case 'paragraph': return `<p>${value.lines.map(show).join('<br>')}</p>`
    case 'link': return `<a ${value.address}>${show(value.label)}</a>`
    default: return `<${value.kind}>${show(value.content)}</${value.kind}>`
  }
}

test.each([
  ['one\r\ntwo\r  three  \n\nfour', '<p>one<br>two<br>three</p><p>four</p>'],
  ['````js\n```\n  a\n````\nb', '<code>```\n  a</code><p>b</p>'],
  ['a\n~~~\nb\n\nc', '<p>a</p><code>b\n\nc</code>'],
  ['#word\n## Title ##\n###### a#', '<p>#word</p><h2>Title</h2><h6>a#</h6>'],
  ['# ', '<p>#</p>'],
  ['title\n---\n- - -\n* * *x', '<p>title</p><hr><hr><ul><li>* *x</li></ul>'],
  ['    indented\n> a\n>> b\nc', '<p>indented</p><q><p>a</p><q><p>b</p></q></q><p>c</p>'],
  ['| a | b |\n|:-:|--:|\n| 1 | 2 | 3 |\nx \\| y|\n\nafter', '<table center,right>a|b/1|2/x | y|</table><p>after</p>'],
  ['a | b\n---', '<p>a | b</p><hr>'],
  ['a | b\n|---|', '<p>a | b<br>|---|</p>'],
  ['2. two\n3) three\n- dot\n+ more', '<2><li>two</li><li>three</li></2><ul><li>dot</li><li>more</li></ul>'],
  ['- a\n  - b\n\n  c\n- d\n\ne', '<ul><li><p>a</p><ul><li>b</li></ul><p>c</p></li><li>d</li></ul><p>e</p>'],
  ['- a\n\n- b\nnot lazy', '<ul><li>a</li><li>b</li></ul><p>not lazy</p>'],
  ['- [ ] open\n- [X] done\n  - more\n- [y] none', '<ul><li open>open</li><li done>done<ul><li>more</li></ul></li><li>[y] none</li></ul>'],
])('blocks of %j', (text, expected) => {
  expect(show(parseMarkdown(text))).toBe(expected)
})

test.each([
  ['a \\*b\\* \\a', 'a *b* \\a'],
  ['`**a** [b](http://c.d)` ``', '<code>**a** [b](http://c.d)</code> ``'],
  ['**a *b* __c__** ~~d~~ ~~ e~~', '<strong>a <emphasis>b</emphasis> <strong>c</strong></strong> <struck>d</struck> ~~ e~~'],
  ['snake_case_name 2*3*4 * c * _d_', 'snake_case_name 2*3*4 * c * <emphasis>d</emphasis>'],
  ['**open *also', '**open *also'],
  ['[**a**](https://b.c/d) ![](http://e.f)', '<a https://b.c/d><strong>a</strong></a> <a http://e.f>http://e.f</a>'],
  ['[see http://a.b/c](http://d.e/f)', '<a http://d.e/f>see http://a.b/c</a>'],
  ['[a](javascript:alert(1)) [b](mailto:c@d.e) [c](/d) [e](http://[) [f](http://g h)', '[a](javascript:alert(1)) [b](mailto:c@d.e) [c](/d) [e](http://[) [f](<a http://g>http://g</a> h)'],
  ['See https://a.b/c?d=e. (a.bc/d), a.bc, A.bc/d me@a.bc/d http://', 'See <a https://a.b/c?d=e>https://a.b/c?d=e</a>. (<a https://a.bc/d>a.bc/d</a>), a.bc, A.bc/d me@a.bc/d http://'],
  ['<img src=x onerror=alert(1)> <b>a</b> &amp;', '<img src=x onerror=alert(1)> <b>a</b> &amp;'],
])('inside %j', (text, expected) => {
  expect(show(parseMarkdown(text))).toBe(`<p>${expected}</p>`)
})

test('any text shows, and its words stay', () => {
  // Many signs and few letters, so that random texts meet the rules often. The line break with two
  // blanks after it makes the indented lines that nested items need.
  const signs = fc.constantFrom('a', 'b ', 'word', ' ', '\n', '\n  ', '> ', '- ', '1. ', '# ', '*', '**', '_', '__', '~~', '`', '\\', '[', ']', '(', '!', '.')
  fc.assert(fc.property(fc.string({ unit: signs, maxLength: 200 }), (text) => {
    // A code block says its language in its first line; it is no word of the message.
    fc.pre(!/```|~~~/.test(text))
    const shown = show(parseMarkdown(text)).replace(/<\/?(?:[a-z]+|h\d|\d+)>/g, '')
    // Only the letters and their order count: signs may turn into structure, and blanks may go.
    expect(shown.replace(/[^a-z]/g, '')).toBe(text.replace(/[^a-z]/g, ''))
  }))
  // Now parts of tables, addresses, fences and arbitrary characters join in. There is no expected
  // text to compare with; it is enough that neither parsing nor showing throws.
  fc.assert(fc.property(fc.string({ unit: fc.oneof(signs, fc.constantFrom('|', '|-|', 'http://', '](http://', ')', '```', 'a.bc/'), fc.string()) }), (text) => {
    show(parseMarkdown(text))
  }))
})

// Were one of them looked through anew at each sign, it would take hours.
test.each([
  '>', '> ', '>\n', '[', '[a](http://', '](http://', '[a](http://b^', '**a ', '*a_b', '~~a', '`', '``', '_a*', 'http://.,', 'http://^,', 'xn--a.bc/,', 'a.', '- ', '- a\n  ', '1. a\n\n',
  '|', '|\n', '|-', '# ', '#', '- - ', '```\n', '\\', '](', '!',
])('a great many %j are no trouble', (text) => {
  // `>` comes 200,000 times, `- - ` 50,000 times. Each of these texts is read twice: once with a
  // `)` at its far end, and once put where a table has its header and its body.
  const many = text.repeat(Math.ceil(200_000 / text.length))
  for (const message of [`${many})`, `a |${many}\n-|-\n${many}`]) expect(parseMarkdown(message).length).toBeGreaterThan(0)
})
