/*
 * Shows the questions that an agent asked, together with what the user answered. As soon as one
 * question has an answer, all of them appear in a card styled like a user's message, which can
 * also hold the button for reverting to a checkpoint. If none has one, they are listed as plain
 * lines with no card and no button.
 */
import { Check, MessageCircleQuestion, PenLine } from 'lucide-react'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { CheckpointRevertButton, type CheckpointRevertTarget } from '../../revert/CheckpointRevertButton.tsx'
import { LineIcon } from '../RowLine.tsx'
import { InlineMarkdown } from '../../markdown/InlineMarkdown.tsx'
import { UserText } from './UserText.tsx'

/** The classes of a box with text that the user has written. */
export const USER_CARD = 'relative rounded-md bg-content-fill px-3 py-2'

type Props = { questions: QuestionAnswerRecord['questions']; checkpointRevert: CheckpointRevertTarget | null }

export function QuestionAnswersCard({ questions, checkpointRevert }: Props) {
  if (questions.length === 0) return null
  // One answer is enough for the card. Questions that were skipped still appear in it, with their
  // header and text but no answer below.
  if (!questions.some(isAnswered)) return <UnansweredQuestions questions={questions} />
  // A header that merely repeats the question is left out. Chosen options come before the user's
  // own words, and a question can show both. Those words go through `UserText` as a single
  // segment, so they are laid out like a typed message, while the agent's texts are rendered as
  // inline Markdown.
  return (
    <div data-user-message="true" className={`${USER_CARD} flex items-center gap-2`}>
      <div className="min-w-0 flex-1 divide-y divide-border wrap-anywhere">
        {questions.map(({ header, question, selected, customAnswer }, position) => (
          <div key={position} className="py-2 first:pt-0 last:pb-0">
            {header && header !== question && (
              <div className="text-xs font-medium text-muted">
                <InlineMarkdown text={header} />
              </div>
            )}
            {question && (
              <div className="text-chat-meta text-muted">
                <InlineMarkdown text={question} />
              </div>
            )}
            {selected.map(({ label, description }, index) => (
              <div key={index} className="flex gap-2">
                <LineIcon icon={Check} className="h-lh text-muted" />
                <div>
                  <span className="font-medium">
                    <InlineMarkdown text={label} />
                  </span>
                  {description && (
                    <span className="ms-2 text-chat-meta text-muted">
                      <InlineMarkdown text={description} />
                    </span>
                  )}
                </div>
              </div>
            ))}
            {customAnswer && (
              <div className="flex gap-2">
                <LineIcon icon={PenLine} className="h-lh text-muted" />
                <div className="min-w-0">
                  <UserText segments={[{ key: 'answer', text: customAnswer }]} />
                </div>
              </div>
            )}
          </div>
        ))}
      </div>
      {checkpointRevert && (
        <div className="quorvane-message-action-strip">
          <CheckpointRevertButton {...checkpointRevert} />
        </div>
      )}
    </div>
  )
}

/**
 * Either a chosen option or own words count as an answer. An empty `customAnswer` doesn't count,
 * in line with the card, which would show nothing for it. This constant is set when the module
 * loads, so the component above can use it while rendering.
 */
const isAnswered = ({ selected, customAnswer }: Props['questions'][number]) =>
  selected.length > 0 || Boolean(customAnswer)

/**
 * Questions that weren't answered before the turn ended. They only contain the agent's words, so they don't
 * have the background of the user's messages.
 */
function UnansweredQuestions({ questions }: Pick<Props, 'questions'>) {
  // Here the header only stands in for a missing question, whereas the card shows both. The
  // position serves as the key because the records are shown in a fixed order and the rows hold no
  // state of their own.
  return questions.map(({ header, question }, position) => (
    <div key={position} className="flex gap-2 py-0.5 wrap-anywhere">
      <LineIcon icon={MessageCircleQuestion} className="h-lh text-muted" />
      <div className="min-w-0">
        <InlineMarkdown text={question || header || ''} />
      </div>
    </div>
  ))
}
