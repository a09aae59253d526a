import { join } from 'node:path'
import type { FileFilter, MessageBox, OpenDialog, SaveDialog, Theme } from '../../desktop'
import type { FilePicker } from './file-picker'
import { filePatterns } from './file-portal'
import { runProgram, type ProgramResult } from '../../run-program'
import { busAddress } from './session-bus'

// Stands between the names of picked files; file names hold it even less often than a line break.
const SEPARATOR = '\u001f'

/** Dialogs of small programs that most desktops bring along. */
export class DialogPrograms {
  private readonly env: NodeJS.ProcessEnv

  constructor(env: NodeJS.ProcessEnv, theme: Theme, private readonly signal: AbortSignal) {
    this.env = {
      ...env,
      ...(namesUtf8(env) ? {} : { LC_ALL: 'C.UTF-8' }),
      ...(theme === 'dark' ? { GTK_THEME: 'Adwaita:dark' } : {}),
      // Without a session bus these programs would start one that nobody ends.
      DBUS_SESSION_BUS_ADDRESS: busAddress() ?? 'disabled:',
    }
  }

  /** The pressed button's place, or null when the box was dismissed. */
  async message(box: MessageBox): Promise<number | null> {
    const answer = await this.ask('zenity', zenityMessageArguments(box))
    const place = answer === null ? -1 : box.buttons.indexOf(answer)
    return place < 0 ? null : place
  }

  zenity(): FilePicker {
    return {
      open: async (dialog) => (await this.ask('zenity', zenityOpenArguments(dialog)))?.split(SEPARATOR) ?? null,
      save: (dialog) => this.ask('zenity', zenitySaveArguments(dialog)),
    }
  }

  kdialog(): FilePicker {
    return {
      open: async (dialog) => (await this.ask('kdialog', kdialogOpenArguments(dialog)))?.split('\n') ?? null,
      save: (dialog) => this.ask('kdialog', kdialogSaveArguments(dialog)),
    }
  }

  /** What the user picked, or null when the dialog was dismissed. */
  private async ask(program: string, args: string[]): Promise<string | null> {
    let result: ProgramResult
    try {
      result = await runProgram(program, args, { signal: this.signal, env: this.env })
    } catch (error) {
      if (this.signal.aborted) return null
      throw error
    }
    // 1 is a dismissal, but also the answer of an extra button; the text tells them apart.
    if (result.code !== 0 && result.code !== 1) throw new Error(`The dialog could not be shown: ${result.stderr.trim() || `"${program}" failed`}`)
    return result.stdout.replace(/\n$/, '') || null
  }
}

/** Otherwise these programs write each letter beyond ASCII as "?", and file names with one are not found. */
function namesUtf8({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): boolean {
  return /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')
}

function zenityMessageArguments(box: MessageBox): string[] {
  return [
    '--question', '--switch', '--no-markup', '--width=420',
    ...zenityWindow(box.title ?? '', box.parent?.systemId),
    `--text=${box.detail ? `${box.message}\n\n${box.detail}` : box.message}`,
    ...box.buttons.map((label) => `--extra-button=${label}`),
  ]
}

function zenityOpenArguments(dialog: OpenDialog): string[] {
  return [
    '--file-selection',
    ...zenityWindow(dialog.title ?? 'Open', dialog.parent?.systemId),
    ...(dialog.folder ? [`--filename=${join(dialog.folder, '/')}`] : []),
    ...(dialog.pick === 'folder' ? ['--directory'] : []),
    ...(dialog.pick === 'files' ? ['--multiple', `--separator=${SEPARATOR}`] : []),
    ...zenityFilters(dialog.filters),
  ]
}

function zenitySaveArguments(dialog: SaveDialog): string[] {
  return [
    '--file-selection', '--save', '--confirm-overwrite',
    ...zenityWindow(dialog.title ?? 'Save', dialog.parent?.systemId),
    ...(dialog.path ? [`--filename=${dialog.path}`] : []),
    ...zenityFilters(dialog.filters),
  ]
}

const zenityWindow = (title: string, parent: number | null | undefined) =>
  [`--title=${title}`, ...(parent ? ['--modal', `--attach=${parent}`] : [])]

const zenityFilters = (filters: FileFilter[] = []) =>
  filters.map(({ name, extensions }) => `--file-filter=${name.replaceAll('|', ' ')} | ${filePatterns(extensions).join(' ')}`)

function kdialogOpenArguments({ title = 'Open', parent, folder = '.', pick, filters }: OpenDialog): string[] {
  const action = pick === 'folder' ? ['--getexistingdirectory', folder] : ['--getopenfilename', folder, kdialogFilters(filters)]
  return [...kdialogWindow(title, parent?.systemId), ...(pick === 'files' ? ['--multiple', '--separate-output'] : []), ...action]
}

const kdialogSaveArguments = ({ title = 'Save', parent, path = '.', filters }: SaveDialog) =>
  [...kdialogWindow(title, parent?.systemId), '--getsavefilename', path, kdialogFilters(filters)]

const kdialogWindow = (title: string, parent: number | null | undefined) =>
  ['--title', title, ...(parent ? ['--attach', String(parent)] : [])]

const kdialogFilters = (filters: FileFilter[] = []) =>
  filters.map(({ name, extensions }) => `${filePatterns(extensions).join(' ')}|${name}`).join('\n')
