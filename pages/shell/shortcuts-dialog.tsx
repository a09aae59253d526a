/*
 * Lets the user rebind the editor's actions on a copy of the shortcuts, which takes effect only
 * when it is saved. A click on a binding starts a capture, the next usable key press ends it, and
 * findConflict decides whether the binding is taken, offered as a swap or refused. Saving stores
 * the copy with the host first, then puts it in force and closes the dialog. Closing in another
 * way drops the copy, because the content goes with it.
 */
import { KeyboardIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useEffect, useState, type ReactNode } from 'react'
import { toast } from 'sonner'
import { useScopedTranslator } from './i18n'
import type { ShortcutAction, ShortcutBinding, ShortcutMap } from './shortcuts'
import { bindingOf, configurableShortcutActions, defaultShortcuts, findConflict, fixedShortcuts, shortcutActionLabels, shortcutTokens } from './shortcuts'
import { useShortcuts } from './shortcuts-provider'
import { Button } from './ui/button'
import { classes } from './ui/classes'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './ui/dialog'
import { KeyCap } from './ui/key-cap'

/** The editor's keyboard shortcuts, for the user to change. */
export function ShortcutsConfigDialog() {
  const { isConfigOpen, closeConfig } = useShortcuts()
  return (
    <Dialog.Root open={isConfigOpen} onOpenChange={(open) => open || closeConfig()}>
      {/* Its content mounts at each opening, which is what starts it afresh. */}
      <ShortcutsForm />
    </Dialog.Root>
  )
}

/**
 * A binding that was pressed for one action while another has it. Nothing has changed yet: the
 * working copy waits for the user to agree.
 */
interface PendingSwap {
  readonly action: ShortcutAction
  /**
   * What was pressed for the action, which still has its former binding.
   */
  readonly binding: ShortcutBinding
  /**
   * Has the binding now, and would get the action's former one for it.
   */
  readonly other: ShortcutAction
}

/**
 * The editor's key is the text of the shortcuts in force. When those change while the dialog is
 * open, the editor mounts anew and starts from them, since its state would otherwise keep the copy
 * from its first render.
 */
function ShortcutsForm() {
  const { shortcuts, isMac } = useShortcuts()
  const t = useScopedTranslator('dialogs')
  return (
    <DialogContent className="gap-0 p-0">
      <DialogHeader className="border-b px-5 py-4">
        <DialogTitle className="flex items-center gap-2 text-base">
          <KeyboardIcon size={18} className="text-muted-foreground" />
          {t('shortcutsConfig.title')}
        </DialogTitle>
      </DialogHeader>
      <ShortcutsEditor key={JSON.stringify(shortcuts)} inForce={shortcuts} isMac={isMac} />
    </DialogContent>
  )
}

/** Takes the window's key presses, ahead of the dialog and the editor, until one makes a binding or is Escape. */
function useKeyCapture(isActive: boolean, onEnd: (binding: ShortcutBinding | null) => void) {
  // Without a dependency list the listener is replaced after each render. That way it calls the
  // latest onEnd, which sees the present working copy and action; a listener kept from an earlier
  // render would work on old ones.
  useEffect(() => {
    if (!isActive) return
    const capture = (event: KeyboardEvent) => {
      // Keeps the browser from acting on the key as well, such as moving the focus on Tab.
      event.preventDefault()
      // Listening at the window in the capture phase comes before the handlers further down, and
      // this keeps the press from them. Otherwise the Escape that cancels a capture would close
      // the dialog too.
      event.stopImmediatePropagation()
      if (event.key === 'Escape') return onEnd(null)
      const binding = bindingOf(event)
      // A press that gives no binding leaves the capture running, so Control and Shift can go down
      // before the X of Ctrl + Shift + X.
      if (binding) onEnd(binding)
    }
    window.addEventListener('keydown', capture, true)
    // The capture flag must be the same as when adding, or the listener would stay.
    return () => window.removeEventListener('keydown', capture, true)
  })
}

function ShortcutsEditor({ inForce, isMac }: { inForce: ShortcutMap; isMac: boolean }) {
  const { setShortcuts, persistShortcuts, closeConfig } = useShortcuts()
  const t = useScopedTranslator('dialogs')
  // Takes inForce at mounting only. Edits replace this object and never change the one in force.
  const [working, setWorking] = useState(inForce)
  const [capturing, setCapturing] = useState<ShortcutAction | null>(null)
  const [swap, setSwap] = useState<PendingSwap | null>(null)
  const [isSaving, setIsSaving] = useState(false)

  useKeyCapture(capturing !== null, (binding) => {
    // The capture ends whatever comes of the press, so after a refused key the user has to click
    // again. The variable capturing still names the action for the rest of this call.
    setCapturing(null)
    if (!binding || !capturing) return
    // Compared with the working copy, not with what is in force, so a key that was given up a
    // moment ago is free at once. A free binding is taken directly; C for Add Zoom while Split
    // Clip has it becomes a pending swap; Tab, which is fixed, only brings a notice.
    const conflict = findConflict(working, capturing, binding)
    if (!conflict) setWorking({ ...working, [capturing]: binding })
    else if (conflict.type === 'configurable') setSwap({ action: capturing, binding, other: conflict.action })
    else toast.error(t('shortcutsConfig.reserved', undefined, { label: conflict.label }))
  })

  const startCapture = (action: ShortcutAction) => {
    // An offer that is still open goes, since the user has turned to a new choice.
    setSwap(null)
    // A second click on the same action cancels its capture, and a click on another moves it
    // there.
    setCapturing(capturing === action ? null : action)
  }

  const save = async () => {
    // Disables the Save button, so that a second click cannot send the same shortcuts while the
    // first is under way.
    setIsSaving(true)
    const isStored = await persistShortcuts(working)
    setIsSaving(false)
    // The dialog stays open with the working copy as it was, so the user can try again. What is in
    // force has not been touched.
    if (!isStored) return toast.error(t('shortcutsConfig.saveFailed'))
    // Only after the host has stored them, so that the shortcuts in force are not ones that a
    // failed save would lose.
    setShortcuts(working)
    toast.success(t('shortcutsConfig.saved'))
    closeConfig()
  }

  return (
    <>
      <div className="max-h-[min(60vh,30rem)] overflow-y-auto px-5 py-4">
        <SectionHeading>{t('shortcutsConfig.configurable')}</SectionHeading>
        <ul className="mb-5">
          {configurableShortcutActions.map((action) => (
            <li key={action}>
              <div className="flex min-h-9 items-center justify-between gap-4">
                <span>{shortcutActionLabels[action]}</span>
                <button
                  type="button"
                  aria-label={`${shortcutActionLabels[action]}: ${shortcutTokens(working[action], isMac).join(' + ')}`}
                  title={t(capturing === action ? 'shortcutsConfig.pressEscToCancel' : 'shortcutsConfig.clickToChange')}
                  onClick={() => startCapture(action)}
                  className={classes(
                    'flex h-7 shrink-0 items-center gap-1 rounded-lg px-1.5 transition-colors hover:bg-muted',
                    capturing === action && 'bg-accent-soft px-2.5 text-xs font-medium text-accent-text ring-1 ring-accent hover:bg-accent-soft',
                  )}
                >
                  {capturing === action ? t('shortcutsConfig.pressAKey') : shortcutTokens(working[action], isMac).map((token) => <KeyCap key={token}>{token}</KeyCap>)}
                </button>
              </div>
              {swap?.action === action && (
                <div role="alert" className="mb-1.5 flex items-center gap-2 rounded-lg bg-warning/10 py-1.5 pr-1.5 pl-3 text-xs">
                  <span className="min-w-0 flex-1">{withBold(t('shortcutsConfig.alreadyUsedBy', undefined, { action: shortcutActionLabels[swap.other] }))}</span>
                  <Button
                    size="sm"
                    onClick={() => {
                      // Both sides are read from the same old working copy, so the bindings change
                      // places and neither is lost. If Add Zoom has Ctrl + Shift + X and wants the
                      // C of Split Clip, it ends with C and Split Clip with Ctrl + Shift + X.
                      setWorking({ ...working, [action]: swap.binding, [swap.other]: working[action] })
                      setSwap(null)
                    }}
                  >
                    {t('shortcutsConfig.swap')}
                  </Button>
                  <Button size="sm" variant="ghost" onClick={() => setSwap(null)}>
                    {t('shortcutsConfig.cancel')}
                  </Button>
                </div>
              )}
            </li>
          ))}
        </ul>
        <SectionHeading>{t('shortcutsConfig.fixed')}</SectionHeading>
        <ul>
          {fixedShortcuts.map(({ label, display }) => (
            <li key={label} className="flex min-h-8 items-center justify-between gap-4 text-muted-foreground">
              {label}
              <span className="flex gap-1 pr-1.5">{display.split(' + ').map((token) => <KeyCap key={token}>{token}</KeyCap>)}</span>
            </li>
          ))}
        </ul>
      </div>
      <DialogDescription className="border-t px-5 pt-3 text-xs">{t('shortcutsConfig.instructions')}</DialogDescription>
      <DialogFooter className="items-center px-5 py-3.5">
        <Button
          variant="ghost"
          className="-ml-3 sm:mr-auto"
          title={t('shortcutsConfig.resetToDefaults')}
          onClick={() => {
            // Replaces the working copy alone. The defaults are neither stored nor in force until
            // the user saves, and cancelling keeps the former shortcuts.
            setWorking(defaultShortcuts)
            // The offer was made against bindings that have just been replaced, and taking it now
            // would mix the old ones in.
            setSwap(null)
            toast.info(t('shortcutsConfig.resetNotice'))
          }}
        >
          {t('shortcutsConfig.resetToDefaults')}
        </Button>
        <Button variant="secondary" onClick={closeConfig}>
          {t('shortcutsConfig.cancel')}
        </Button>
        <Button disabled={isSaving} onClick={() => void save()}>
          {t('shortcutsConfig.save')}
        </Button>
      </DialogFooter>
    </>
  )
}

const SectionHeading = ({ children }: { children: ReactNode }) => (
  <h3 className="mb-1 text-xs font-medium text-faint-foreground">{children}</h3>
)

/** Shows the part that a text marks as strong in bold. */
const withBold = (text: string) =>
  text.split(/<strong>(.*?)<\/strong>/).map((part, index) => (index % 2 === 1 ? <strong key={part}>{part}</strong> : part))
