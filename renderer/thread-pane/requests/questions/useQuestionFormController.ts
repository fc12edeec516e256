import { toggled } from '../formKit/toggled.ts'
import { useRequestDraft } from '../formKit/useRequestDraft.ts'
import {
  answersAsMessage,
  type Answers,
  buildUserInputResponse,
  type CustomAnswers,
  isAnswered,
  type UserInputForm,
} from './userInputForm.ts'

export type QuestionFormController = ReturnType<typeof useQuestionFormController>

type GivenAnswers = {
  activeIndex: number
  answers: Answers
  customAnswers: CustomAnswers
  /**
   * For each question, the typed text that was replaced when the user chose an option, or the choice that was
   * replaced by typing. It can be restored, so that one press doesn't lose a long answer.
   */
  replaced?: Readonly<Record<string, { text?: string; chosen?: Answers[string] }>>
  secretIds: string[]
}

/**
 * A question is answered by choosing an option or by typing a text. Choosing replaces the text, and typing
 * replaces the choice. What was replaced returns when the user removes the new answer.
 */
export function useQuestionFormController(form: UserInputForm, threadId: string, requestId: string) {
  const { questions } = form
  const [{ activeIndex, answers, customAnswers, replaced }, change] = useRequestDraft(
    threadId,
    requestId,
    (): GivenAnswers => ({
      activeIndex: 0,
      answers: {},
      customAnswers: {},
      secretIds: questions.filter(({ isSecret }) => isSecret).map(({ id }) => id),
    }),
    (given) => answersAsMessage(questions, given.answers, given.customAnswers),
  )

  const setActiveIndex = (index: number) => change(() => ({ activeIndex: index }))
  const setDirectAnswer = (id: string, answer: Answers[string]) =>
    change((given) => ({ answers: { ...given.answers, [id]: answer } }))
  const choose = (id: string, answer: Answers[string]) =>
    change((given) => {
      const text = given.customAnswers[id] || given.replaced?.[id]?.text
      const isTextBack = answer.length === 0
      return {
        answers: { ...given.answers, [id]: answer },
        customAnswers: { ...given.customAnswers, [id]: (isTextBack && text) || '' },
        replaced: { ...given.replaced, [id]: isTextBack ? {} : { text } },
      }
    })
  const setCustomAnswer = (id: string, text: string) =>
    change((given) => {
      const earlier = given.replaced?.[id]
      const answer = given.answers[id] ?? ''
      const chosen = answer.length > 0 ? answer : earlier?.chosen
      const empty = typeof answer === 'string' ? '' : []
      return {
        answers: chosen ? { ...given.answers, [id]: text ? empty : chosen } : given.answers,
        customAnswers: { ...given.customAnswers, [id]: text },
        replaced: {
          ...given.replaced,
          [id]: {
            text: text === earlier?.text ? undefined : earlier?.text,
            chosen: text ? chosen : undefined,
          },
        },
      }
    })

  return {
    questions,
    activeIndex,
    answers,
    customAnswers,
    replacedText: (id: string) => replaced?.[id]?.text,
    allAnswered: questions.every((question) => isAnswered(question, answers, customAnswers)),
    setActiveIndex,
    setDirectAnswer,
    selectSingleChoice: (id: string, optionId: string) => {
      choose(id, optionId)
      setActiveIndex(Math.min(activeIndex + 1, questions.length - 1))
    },
    toggleMultiSelect: (id: string, optionId: string) =>
      choose(id, toggled([answers[id] || []].flat(), optionId)),
    setCustomAnswer,
    buildResponse: (overrides?: Answers) => buildUserInputResponse(form, answers, customAnswers, overrides),
  }
}
