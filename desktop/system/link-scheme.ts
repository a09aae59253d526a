import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runProgram } from './run-program'

const TIME_LIMIT_MS = 10_000

/**
 * Writes the entry that lets the desktop start the application for a link, and makes it the scheme's handler. Changes
 * nothing when it is already. A desktop without these tools has no such links.
 */
export async function registerLinkScheme(scheme: string, command: string[], { name, icon }: { name: string; icon?: string }): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const fileName = `${scheme}-links.desktop`
  const path = join(folder, fileName)
  const entry = linkHandlerEntry(scheme, command, { name, icon })
  const type = `x-scheme-handler/${scheme}`
  try {
    const current = await runProgram('xdg-mime', ['query', 'default', type], { timeLimitMs: TIME_LIMIT_MS })
    if (current.stdout.trim() === fileName && readText(path) === entry) return
    mkdirSync(folder, { recursive: true })
    writeFileSync(path, entry)
    await runProgram('xdg-mime', ['default', fileName, type], { timeLimitMs: TIME_LIMIT_MS })
    await runProgram('update-desktop-database', [folder], { timeLimitMs: TIME_LIMIT_MS })
  } catch (error) {
    console.warn(`Links of the scheme "${scheme}" will not open the application: ${(error as Error).message}`)
  }
}

export function linkHandlerEntry(scheme: string, command: string[], { name, icon }: { name: string; icon?: string }): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${escapeValue(name)}`,
    `Exec=${escapeValue([...command.map(quoteArgument), '%u'].join(' '))}`,
    ...(icon ? [`Icon=${escapeValue(icon)}`] : []),
    'Terminal=false',
    'NoDisplay=true',
    'StartupNotify=false',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

/** An argument of an Exec line: always quoted, with the four characters escaped that keep a meaning inside quotes. */
const quoteArgument = (text: string) => `"${text.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`

/** The rule of the file's own text values, laid over the quoting above. */
const escapeValue = (text: string) => text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
