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
  secretIds: string[]
}

/** A question is answered by choosing or by typing: each takes the other back. */
export function useQuestionFormController(form: UserInputForm, threadId: string, requestId: string) {
  const { questions } = form
  const [{ activeIndex, answers, customAnswers }, change] = useRequestDraft(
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
  const setCustomText = (id: string, text: string) =>
    change((given) => ({ customAnswers: { ...given.customAnswers, [id]: text } }))
  function choose(id: string, answer: Answers[string]) {
    setDirectAnswer(id, answer)
    setCustomText(id, '')
  }

  return {
    questions,
    activeIndex,
    answers,
    customAnswers,
    allAnswered: questions.every((question) => isAnswered(question, answers, customAnswers)),
    setActiveIndex,
    setDirectAnswer,
    selectSingleChoice: (id: string, optionId: string) => {
      choose(id, optionId)
      setActiveIndex(Math.min(activeIndex + 1, questions.length - 1))
    },
    toggleMultiSelect: (id: string, optionId: string) =>
      choose(id, toggled([answers[id] || []].flat(), optionId)),
    setCustomAnswer: (id: string, text: string) => {
      setCustomText(id, text)
      const chosen = answers[id]
      if (text && chosen?.length) setDirectAnswer(id, typeof chosen === 'string' ? '' : [])
    },
    buildResponse: (overrides?: Answers) => buildUserInputResponse(form, answers, customAnswers, overrides),
  }
}
