/*
 * Turns a page's question into one answer passed to `onAnswer`. A question for files shows no
 * dialog here: an effect asks the host to pick them. Sign-in questions get a form, and the
 * remaining kinds share one dialog whose buttons and focus depend on the kind. Closing a dialog
 * also answers, so the page isn't left waiting.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { PageAnswer } from '../../contracts/shell/pageView.ts'
import type { PageQuestion } from '../../contracts/wire/frames.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'

/**
 * The dialog doesn't know the view; a caller that needs `viewId` adds it.
 */
type Answer = Omit<PageAnswer, 'viewId'>
type Props = { question: PageQuestion | null; onAnswer: (answer: Answer) => void }

/** Shows a question that a page asks, or lets the user choose files for it. The page waits for the answer. */
export function PageQuestionDialog({ question, onAnswer }: Props) {
  const chooseFiles = useEffectEvent(async () => {
    // A failed call counts as a refusal, so the page gets an answer in that case too.
    const paths = await callHost('pickFiles', {}).catch(() => null)
    onAnswer(paths ? { isAccepted: true, paths } : { isAccepted: false })
  })
  const wantsFiles = question?.kind === 'files'
  // The effect depends on the boolean, not on the question object, so a new render or an equal
  // question doesn't open a second picker. `chooseFiles` is an effect event, so it can use the
  // current `onAnswer` without being a dependency.
  useEffect(() => {
    if (wantsFiles) void chooseFiles()
  }, [wantsFiles])

  if (!question || question.kind === 'files') return null
  // The key remounts the dialog when the message changes, so text typed for one question, such as
  // a password, doesn't carry over to the next.
  if (question.kind === 'sign-in')
    return <SignInDialog key={question.message} message={question.message} onAnswer={onAnswer} />
  return <ScriptDialog key={question.message} question={question} onAnswer={onAnswer} />
}

function ScriptDialog({
  question,
  onAnswer,
}: {
  question: Exclude<PageQuestion, { kind: 'files' | 'sign-in' }>
  onAnswer: (answer: Answer) => void
}) {
  const isPrompt = question.kind === 'prompt'
  const [text, setText] = useState(isPrompt ? question.suggestion : '')
  const accept = () => onAnswer(isPrompt ? { isAccepted: true, text } : { isAccepted: true })
  // An alert can't be declined, so closing it counts as accepting it. For the other kinds, closing
  // means no.
  const refuse = () => onAnswer({ isAccepted: question.kind === 'alert' })
  const isLeaving = question.kind === 'leave'
  const { site } = question
  const speaker = site ? t('{site} says', { site }) : t('This page says')
  return (
    <Modal
      isOpen
      onOpenChange={(isOpen) => !isOpen && refuse()}
      title={<span className="wrap-anywhere">{isLeaving ? t('Leave this page?') : speaker}</span>}
      footer={
        <>
          {question.kind !== 'alert' && (
            <Button variant="ghost" autoFocus={isLeaving} onPress={refuse}>
              {isLeaving ? t('Stay') : t('Cancel')}
            </Button>
          )}
          {/* Enter confirms as in other browsers, except where the user could lose data. */}
          <Button autoFocus={!isPrompt && !isLeaving} onPress={accept}>
            {isLeaving ? t('Leave') : t('OK')}
          </Button>
        </>
      }
    >
      <p className="break-words whitespace-pre-wrap">
        {isLeaving ? t('What you entered may be lost.') : question.message}
      </p>
      {isPrompt && (
        <TextField label={t('Answer')} value={text} onChange={setText} autoFocus onEnter={accept} />
      )}
    </Modal>
  )
}

function SignInDialog({ message, onAnswer }: { message: string; onAnswer: (answer: Answer) => void }) {
  const [user, setUser] = useState('')
  const [password, setPassword] = useState('')
  const refuse = () => onAnswer({ isAccepted: false })
  // Empty fields are sent as they are. Enter in either field ends up here too.
  const accept = () => onAnswer({ isAccepted: true, user, password })
  return (
    <Modal
      isOpen
      onOpenChange={(isOpen) => !isOpen && refuse()}
      title={t('This page asks you to sign in')}
      footer={
        <>
          <Button variant="ghost" onPress={refuse}>
            {t('Cancel')}
          </Button>
          <Button onPress={accept}>{t('Sign in')}</Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="break-words whitespace-pre-wrap text-muted">{message}</p>
        <TextField label={t('Username')} value={user} onChange={setUser} autoFocus onEnter={accept} />
        <TextField
          label={t('Password')}
          type="password"
          value={password}
          onChange={setPassword}
          onEnter={accept}
        />
      </div>
    </Modal>
  )
}
