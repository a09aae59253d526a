const greetings = new Set((
  'done ok yes no hi hello hey test testing asdf qwerty abc xyz foo bar baz lol lmao idk bruh nice cool wow sup yo nah yep nope thanks thx ty k kk ' +
  'hmm hm na mm mhm aight bet gg wp rip omg pls plz'
).split(' '))

/** Alone they say what is wrong. */
const telling = new Set('crash error bug fail broken slow freeze lag 404 500 null undefined nan timeout overflow leak cors oom'.split(' '))

const fewestVowels = 0.08
const fewestDistinctLetters = 0.4
const shortestWord = 10

/** What keeps a text from being a description, as a sentence for the reporter; null when nothing does. */
export function validateReportDescription(description: string): string | null {
  const trimmed = description.trim()
  const text = trimmed.toLowerCase()
  if (greetings.has(text)) return "Please describe the actual issue you're experiencing"
  // Numbers, tables and lines of dashes repeat signs, too: they say something once there is more than these.
  if (trimmed.replace(/(\S)\1{4,}|\s/gu, '') === '') return 'Please provide a meaningful description'
  // What follows knows English: other scripts write words without blanks and vowels.
  if (/(?!\p{Script=Latin})\p{L}/u.test(text)) return null
  const words = text.split(/\s+/)
  if (isGibberish(words.map((word) => word.replace(/[^a-z]/g, '')))) return "That doesn't look like a valid description"
  if (words.length === 1 && text.length < shortestWord && !telling.has(text)) return 'Please provide more detail about the issue'
  return null
}

function isGibberish(words: string[]): boolean {
  const letters = words.join('')
  if (letters.length < 4) return false
  if (letters.replace(/[^aeiou]/g, '').length / letters.length < fewestVowels) return true
  if (words.length > 2) return false
  return words.some((word) => /[^aeiou]{5}/.test(word)) || (letters.length >= 6 && new Set(letters).size / letters.length < fewestDistinctLetters)
}
