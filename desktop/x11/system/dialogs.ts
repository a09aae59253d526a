/*
 * Shows message boxes and file pickers, choosing for each call the means that this desktop offers.
 * Message boxes become document windows where the application can open them, and otherwise go to a
 * dialog program. File pickers are tried one after another until one can run. Programs and portal
 * dialogs share one abort signal, which stop() fires.
 */
import type { DesktopWindow, Dialogs, MessageBox } from '../../desktop'
import { DialogPrograms } from './dialog-programs'
import type { FilePicker } from './file-picker'
import { portalFilePicker } from './file-portal'
import { messageBoxDocument } from './message-box'
import { ProgramMissingError } from '../../run-program'
import type { SessionBus } from './session-bus'
import { programEnvironment, type SystemOptions } from './system-options'

/** The dialogs, and the end of those that are still open when the application goes. */
export function createDialogs(options: SystemOptions, bus: SessionBus): { dialogs: Dialogs; stop(): void } {
  const stopping = new AbortController()
  const theme = () => options.theme?.() ?? 'system'
  const programs = (signal = stopping.signal) => new DialogPrograms(programEnvironment(options), theme(), signal)

  async function message(box: MessageBox): Promise<number> {
    if (box.buttons.length === 0) throw new Error('A message box needs at least one button.')
    // Without a cancel button the last one stands for a dismissal: with three buttons that is 2.
    const dismissed = box.cancelButton ?? box.buttons.length - 1
    if (!options.documents) return (await programs().message({ title: options.name, ...box })) ?? dismissed
    const document = await options.documents.openDocument({
      html: messageBoxDocument(box, theme()),
      title: box.title ?? options.name,
      parent: box.parent,
    })
    const answer = await document.answer
    // The answer is text, so the first button's "0" counts as an answer, while an empty one means
    // dismissed.
    return answer ? Number(answer) : dismissed
  }

  // A count rather than a flag, as several pickers may be open at once and the first to close must
  // not hide the others.
  let openPickers = 0

  /** The desktop's own dialogs first, as they know the user's places; older ones of them cannot start in a folder. */
  async function pickFiles<Answer>(ask: (picker: FilePicker) => Promise<Answer>, closing?: AbortSignal): Promise<Answer> {
    const signal = closing ? AbortSignal.any([closing, stopping.signal]) : stopping.signal
    const portal = await portalFilePicker(bus, signal)
    const pickers: FilePicker[] = [programs(signal).zenity(), programs(signal).kdialog()]
    // The portal is tried first if it can start in a folder or under Wayland, otherwise only after
    // both programs.
    if (portal && (portal.startsInFolder || options.isWayland)) pickers.unshift(portal)
    else if (portal) pickers.push(portal)
    for (const picker of pickers) {
      try {
        return await ask(picker)
      } catch (error) {
        // Only a program that is not installed leads on to the next picker. A dismissal is a null
        // answer and ends the loop, so the user is not asked twice.
        if (!(error instanceof ProgramMissingError)) throw error
      }
    }
    throw new ProgramMissingError('zenity')
  }

  async function whileAsking<Answer>(parent: DesktopWindow | null | undefined, ask: () => Promise<Answer>): Promise<Answer> {
    openPickers += 1
    parent?.setUnderDialog(true)
    try {
      return await ask()
    } finally {
      openPickers -= 1
      parent?.setUnderDialog(false)
    }
  }

  return {
    dialogs: {
      message,
      open: (dialog) => whileAsking(dialog.parent, () => pickFiles((picker) => picker.open(dialog))),
      save: (dialog) => whileAsking(dialog.parent, () => pickFiles((picker) => picker.save(dialog), dialog.signal)),
      areFilesAskedFor: () => openPickers > 0,
    },
    stop: () => stopping.abort(),
  }
}
