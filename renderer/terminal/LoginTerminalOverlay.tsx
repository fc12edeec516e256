/*
 * Shows the command of the login terminal store in a modal, from its start until the store has no
 * active session. The overlay decides whether the modal is open and which session it renders, and
 * `RunView` draws that session's heading, terminal and touch keys. Progress arrives only through
 * the session object: once it has a `failedExitCode`, the heading and the hint change while the
 * terminal with its output stays. The back gesture, a press outside and the close button all lead
 * to the store's `close`.
 */
import './sign-in/loginTerminal.css'
import { X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Dialog } from 'react-aria-components/Dialog'
import { Modal, ModalOverlay } from 'react-aria-components/Modal'
import { useClosedByBack } from '../frame/controls/closedByBack.ts'
import { IconButton } from '../frame/controls/IconButton.tsx'
import { useClosingPress } from '../frame/controls/useClosingPress.ts'
import { msg, t } from '../frame/text/t.ts'
import { useCoarseInput } from '../runtime/values/viewport.ts'
import { useKeyboardOffset } from '../shell/phone/useKeyboardOffset.ts'
import { TerminalAccessoryKeys } from './panels/TerminalAccessoryKeys.tsx'
import { type LoginTerminalSession, useLoginTerminalStore } from './sign-in/useLoginTerminalStore.ts'
import { TerminalSurface, type TerminalSurfaceHandle } from './surface/TerminalSurface.tsx'

/**
 * Looked up with `run.purpose`, so each purpose needs an entry with all three texts. `t` fills in
 * `{label}` at render time.
 */
const WORDS = {
  login: {
    title: msg('{label} sign-in'),
    failed: msg('{label} sign-in failed'),
    close: msg('Close the sign-in'),
  },
  install: {
    title: msg('{label} installation'),
    failed: msg('{label} installation failed'),
    close: msg('Close the installation'),
  },
  update: {
    title: msg('{label} update'),
    failed: msg('{label} update failed'),
    close: msg('Close the update'),
  },
}
const FOCUS_AFTER_MS = 60

/**
 * Shows an agent's sign-in or installation in a terminal. Escape doesn't close it, because the program in it
 * may need the key.
 */
export function LoginTerminalOverlay() {
  const { active, close } = useLoginTerminalStore()
  const closesAtPress = useClosingPress(active !== null)
  useClosedByBack(active !== null, close)
  // Keep rendering the last session during the closing animation.
  const [shown, setShown] = useState(active)
  // Setting state while rendering is fine here because the condition turns false on the next pass.
  // A null `active` is skipped, which leaves the old session in `shown` while the modal fades out.
  if (active && active !== shown) setShown(active)
  return (
    <ModalOverlay
      isDismissable
      isKeyboardDismissDisabled
      shouldCloseOnInteractOutside={closesAtPress}
      isOpen={active !== null}
      onOpenChange={close}
      className="login-terminal-backdrop"
    >
      <Modal
        data-overlay-surface="login-terminal"
        className="login-terminal rounded-panel border border-border bg-content shadow-overlay"
      >
        {shown && <RunView key={shown.shellId} run={shown} onClose={close} />}
      </Modal>
    </ModalOverlay>
  )
}

/**
 * Mounted with the shell id as its key. A new shell therefore gets a fresh terminal and focus,
 * while a new session object for the same shell, such as one with an exit code, only updates the
 * texts.
 */
function RunView({ run, onClose }: { run: LoginTerminalSession; onClose: () => void }) {
  const surface = useRef<TerminalSurfaceHandle>(null)
  // Runs once per shell. The cleanup keeps a view that closes within the delay from taking the
  // focus afterwards.
  useEffect(() => {
    const timer = setTimeout(() => surface.current?.focus(), FOCUS_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])
  const isCoarse = useCoarseInput()
  const { liftOffset } = useKeyboardOffset(isCoarse)
  const { label, failedExitCode: exitCode } = run
  const words = WORDS[run.purpose]
  // Tests for undefined rather than for a truthy value, so any reported code counts as a failure.
  // With 1, the hint names the code and points to the output. With -1, the title also says failed,
  // but the hint only says that there was no result.
  const hasFailed = exitCode !== undefined
  const title = t(hasFailed ? words.failed : words.title, { label })
  return (
    <Dialog
      aria-label={title}
      className="flex h-full flex-col outline-none"
      style={{ paddingBottom: liftOffset }}
    >
      <header className="flex items-start justify-between gap-3 border-b border-border py-3 ps-4 pe-3">
        <div role="status" className="min-w-0">
          <h2 className={`truncate text-sm font-semibold ${hasFailed ? 'text-danger' : ''}`}>{title}</h2>
          <p className="text-xs text-muted">
            {exitCode === -1
              ? t('There was no result. Try again.')
              : hasFailed
                ? t('The command ended with exit code {exitCode}. Its output below says why.', { exitCode })
                : t('Follow the steps in the terminal. It closes by itself when everything has worked.')}
          </p>
        </div>
        <IconButton label={t(words.close)} tooltip={false} onPress={onClose}>
          <X className="size-4" />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 p-1.5">
        <TerminalSurface
          ref={surface}
          awaitingStart
          openLinksInNativeBrowser
          terminalId={run.shellId}
          initialScrollback=""
          outputOwner={run.projectLocation.remoteServerId}
        />
      </div>
      {isCoarse && (
        <div className="border-t border-border" data-keep-clear-of-toasts>
          <TerminalAccessoryKeys terminalId={run.shellId} />
        </div>
      )}
    </Dialog>
  )
}
