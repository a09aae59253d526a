// Stands in for the program of a development set-up that speaks scripts. A script that says "fail" makes it fail.

// Runs under another name, which is no module's: so it imports nothing.
const { readFileSync, writeFileSync } = process.getBuiltinModule('node:fs')

const names = process.argv.slice(2)
const given = Object.fromEntries(names.flatMap((name, index) => (index % 2 === 0 ? [[name, names[index + 1]]] : [])))
const text = readFileSync(given['--text-file'], 'utf8')
process.stderr.write('model loading from disk\n[narrate] chunk 1/2\n[narrate] chu')
process.stderr.write('nk 2/2\n')
if (text.includes('fail')) {
  process.stderr.write('x'.repeat(2000))
  process.exitCode = 1
} else {
  writeFileSync(given['--out'], JSON.stringify({ given, text, agreed: process.env.COQUI_TOS_AGREED }))
  console.log(`done\n${given['--out']}`)
}
