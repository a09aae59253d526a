/*
 * Shows a button with the state of the sign-in and, behind it, a popover to sign in or out. The
 * status comes from a shared hook and is narrowed to an account or null, which picks both the
 * button's face and the popover's content. Signed out, the button with words skips the popover and
 * signs in directly. Signing in or out does not change the display here: the buttons just call
 * out, and the new state comes back through the hook.
 */
import { CaretDownIcon, GitBranchIcon, SignInIcon, SignOutIcon, UserCircleIcon } from '@phosphor-icons/react'
import { Popover } from 'radix-ui'
import { useState, type ComponentProps, type ReactNode } from 'react'
import type { AuthStatus } from '../../bridge/service-records'
import { Button } from '../shell/ui/button'
import { PopoverContent } from '../shell/ui/popover'
import { Tip } from '../shell/ui/tip'
import { signIn, useAuthStatus } from './auth-status'
import { getReporterBridge } from './reporter-bridge'
import { repoShortName } from './repository-name'

export interface AccountMenuProps {
  /** "icon" has room for a picture alone. */
  size?: 'icon' | 'sm' | 'md'
}

/** Who is signed in to the companion service, and the way in and out. */
export function AccountMenu({ size = 'md' }: AccountMenuProps) {
  const status = useAuthStatus()
  const [isOpen, setIsOpen] = useState(false)
  // This return stands below the hooks because React needs the same hooks to run in every render.
  if (!getReporterBridge()) return null

  // A tester counts as an account even when no owner is logged in. A status not yet known is
  // treated like signed out.
  const account = status && (status.loggedIn || status.tester) ? status : null
  const isIcon = size === 'icon'
  // Signed out, a button with words leads to the sign-in at once.
  const opens = isIcon || account !== null
  // Wraps an action so that the popover closes first, whatever becomes of the action. The result
  // is dropped, so an action that returns a promise has to handle its own rejection.
  const leaving = (act: () => unknown) => () => {
    setIsOpen(false)
    void act()
  }
  const { tip, ...face } = account ? signedInFace(account, isIcon) : signedOutFace(isIcon)
  // Where the popover may not open, a press on the trigger arrives as a wish to open and becomes a
  // sign-in. Checking `opens` as well as `isOpen` also hides a popover that was open when the
  // account went away at a size with words.
  return (
    <div data-no-window-drag className="min-w-0">
      <Popover.Root open={isOpen && opens} onOpenChange={(open) => (opens ? setIsOpen(open) : signIn())}>
        {/* One button for every state: it keeps the keyboard when somebody signs in or out. */}
        <Popover.Trigger asChild>
          <Tip text={tip}>
            <Button
              variant="ghost"
              size={isIcon ? 'icon' : size === 'sm' ? 'sm' : 'default'}
              aria-haspopup={opens ? 'dialog' : undefined}
              className="relative max-w-full min-w-0 shrink aria-expanded:bg-muted"
              {...face}
            />
          </Tip>
        </Popover.Trigger>
        <PopoverContent aria-label="Wrenlow account" align="end" sideOffset={8} collisionPadding={8} className="w-66 p-1.5">
          {account ? <SignedIn account={account} leaving={leaving} /> : <SignInOffer onSignIn={leaving(signIn)} />}
        </PopoverContent>
      </Popover.Root>
    </div>
  )
}

/**
 * The face is spread onto the button, except for the tip, which goes to the wrapper around it.
 */
type Face = { tip: string; 'data-testid'?: string } & Pick<ComponentProps<'button'>, 'aria-label' | 'children'>

/**
 * With words the visible text names the button. The icon alone has no text, so it needs the label
 * for screen readers; the dot on it is mere decoration.
 */
function signedOutFace(isIcon: boolean): Face {
  if (!isIcon) {
    return {
      tip: 'Log in to write scripts with AI, voice them, and create GitHub issues',
      children: <><SignInIcon size={16} className="shrink-0" /><span className="truncate">Connect Wrenlow</span></>,
    }
  }
  return {
    tip: 'Not signed in',
    'aria-label': 'Not signed in',
    'data-testid': 'account-signed-out',
    children: <><UserCircleIcon size={20} /><span className="absolute top-1.5 right-1.5 size-2 rounded-full bg-warning ring-2 ring-surface" /></>,
  }
}

/**
 * The tester goes before the owner: with both signed in, the tester's name is shown. Only a
 * missing name falls through to the next; an empty one is kept.
 */
const nameOf = ({ tester, name }: AuthStatus) => tester?.name ?? name ?? 'Account'

function signedInFace(account: AuthStatus, isIcon: boolean): Face {
  const name = nameOf(account)
  // Empty when no repository is selected, and the tip is then the name alone. With "acme/webapp"
  // selected, an owner's tip ends in "· webapp"; a tester's tip leaves the repository out.
  const repository = repoShortName(account.selectedRepoName)
  // The initial is taken by spreading the trimmed name, which splits by code point, so a character
  // made of two UTF-16 units is not cut in half. A name of nothing but spaces gives "?".
  return {
    tip: account.tester ? `${name} · QA tester` : repository ? `${name} · ${repository}` : name,
    'aria-label': `Wrenlow account: ${name}`,
    'data-testid': account.tester ? 'account-tester' : 'account-owner',
    children: (
      <>
        <span aria-hidden className="grid size-5 shrink-0 place-items-center rounded-full bg-accent text-[11px] font-semibold text-accent-foreground">
          {[...name.trim()][0]?.toUpperCase() ?? '?'}
        </span>
        {!isIcon && <span className="max-w-32 truncate">{name}</span>}
        {!isIcon && <CaretDownIcon size={11} weight="bold" className="shrink-0 text-faint-foreground" />}
      </>
    ),
  }
}

/**
 * Reached at the icon size, since the button with words signs in without opening anything. The
 * handler comes already wrapped to close the popover.
 */
function SignInOffer({ onSignIn }: { onSignIn: () => void }) {
  return (
    <div className="grid gap-1 p-2">
      <h2 className="font-semibold">Not signed in</h2>
      <p className="text-muted-foreground">
        Recording and editing work without an account. Sign in to write scripts with AI, voice them, and file GitHub issues.
      </p>
      <Button className="mt-2 w-full" onClick={onSignIn}>
        <SignInIcon size={16} />
        Sign in to Wrenlow
      </Button>
    </div>
  )
}

/**
 * Owner and tester can be signed in at the same time, and each has its own way out. The last
 * button signs out whoever the heading names; the extra one above it appears when a tester hides
 * an owner who is also logged in.
 */
function SignedIn({ account, leaving }: { account: AuthStatus; leaving: (act: () => unknown) => () => void }) {
  const { loggedIn, name, tester, selectedRepoName } = account
  // The bridge is looked up at the click, and without one nothing happens. A failed sign-out is
  // swallowed: the popover is closed by then, and the button goes on showing the account.
  const signOutOwner = leaving(() => getReporterBridge()?.logout().catch(() => {}))
  const signOutTester = leaving(() => getReporterBridge()?.testerLogout().catch(() => {}))
  return (
    <>
      <div className="grid gap-0.5 px-2.5 pt-2 pb-2.5">
        <h2 className="truncate font-semibold">{nameOf(account)}</h2>
        {tester?.email && <p title={tester.email} className="truncate text-muted-foreground">{tester.email}</p>}
        {tester
          ? <p className="text-xs text-muted-foreground">QA tester · bugs you report are filed under your name</p>
          : (
              <p className="flex items-center gap-1.5 text-muted-foreground">
                <GitBranchIcon size={14} className="shrink-0" />
                <span className="truncate">{selectedRepoName ? repoShortName(selectedRepoName) : 'No repo selected'}</span>
              </p>
            )}
      </div>
      <div className="border-t pt-1.5">
        {tester && loggedIn && (
          <SignOutButton title="Owner account also signed in on this machine — AI scripts and issues use it" onClick={signOutOwner}>
            Log out owner ({name ?? 'Owner'})
          </SignOutButton>
        )}
        <SignOutButton onClick={tester ? signOutTester : signOutOwner}>{tester ? 'Sign out' : 'Logout'}</SignOutButton>
      </div>
    </>
  )
}

/**
 * The other props come after the classes, so a `className` passed in would replace these instead
 * of adding to them.
 */
function SignOutButton({ children, ...rest }: { children: ReactNode } & ComponentProps<'button'>) {
  return (
    <Button variant="ghost" className="w-full justify-start px-2.5 -outline-offset-2" {...rest}>
      <SignOutIcon size={16} className="shrink-0" />
      <span className="truncate">{children}</span>
    </Button>
  )
}
