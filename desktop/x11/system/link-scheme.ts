import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { ProgramMissingError, runProgram } from '../../run-program'

const TIME_LIMIT_MS = 10_000

interface EntryOptions {
  name: string
  icon?: string
  isInMenu: boolean
}

/**
 * Writes the entry that lets the desktop start the application for a link, and makes it the scheme's handler. Starts no
 * program when it is already. A desktop without these tools has no such links.
 */
export async function registerLinkScheme(scheme: string, command: string[], { name, icon, isInMenu }: EntryOptions): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const choices = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'mimeapps.list')
  const fileName = `${scheme}-links.desktop`
  const path = join(folder, fileName)
  // Simple readers of these files know no quotes, so what needs some is started by a script that needs none.
  const launcher = join(folder, `${scheme}-links`)
  const script = command.every(isPlain) ? null : `#!/bin/sh\nexec ${command.map(quoteForShell).join(' ')} "$@"\n`
  const entry = linkHandlerEntry(scheme, script ? [launcher] : command, { name, icon, isInMenu })
  const type = `x-scheme-handler/${scheme}`
  if (readText(path) === entry && (!script || readText(launcher) === script) && readText(choices)?.split('\n').includes(`${type}=${fileName}`)) return
  try {
    mkdirSync(folder, { recursive: true })
    if (script) {
      rmSync(launcher, { force: true })
      writeFileSync(launcher, script, { mode: 0o755 })
    }
    writeFileSync(path, entry)
    await runProgram('xdg-mime', ['default', fileName, type], { timeLimitMs: TIME_LIMIT_MS })
    // Some desktops look only into its cache.
    await runProgram('update-desktop-database', [folder], { timeLimitMs: TIME_LIMIT_MS })
  } catch (error) {
    if (!(error instanceof ProgramMissingError)) throw error
  }
}

function linkHandlerEntry(scheme: string, command: string[], { name, icon, isInMenu }: EntryOptions): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${escapeValue(name)}`,
    `Exec=${escapeValue([...command.map(quoteArgument), '%u'].join(' '))}`,
    ...(icon ? [`Icon=${escapeValue(icon)}`] : []),
    'Terminal=false',
    isInMenu ? 'Categories=AudioVideo;' : 'NoDisplay=true',
    'StartupNotify=false',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

/** Letters of any language need no quotes. */
const isPlain = (text: string) => /^[\p{L}\p{M}\p{N}_@+=:,./-]+$/u.test(text)

const quoteForShell = (text: string) => `'${text.replaceAll("'", "'\\''")}'`

/** An argument of an Exec line. Inside quotes four characters keep a meaning. */
function quoteArgument(text: string): string {
  const escaped = text.replaceAll('%', '%%')
  return isPlain(text) ? escaped : `"${escaped.replace(/["`$\\]/g, '\\$&')}"`
}

/** The rule of the file's own text values, laid over the quoting above. */
const escapeValue = (text: string) => text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
