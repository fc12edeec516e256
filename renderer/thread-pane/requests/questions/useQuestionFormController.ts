import { useState } from 'react'
import { toggled } from '../formKit/toggled.ts'
import {
  type Answers,
  buildUserInputResponse,
  type CustomAnswers,
  isAnswered,
  type UserInputForm,
} from './userInputForm.ts'

export type QuestionFormController = ReturnType<typeof useQuestionFormController>

/** A question is answered by choosing or by typing: each takes the other back. */
export function useQuestionFormController(form: UserInputForm) {
  const { questions } = form
  const [activeIndex, setActiveIndex] = useState(0)
  const [answers, setAnswers] = useState<Answers>({})
  const [customAnswers, setCustomAnswers] = useState<CustomAnswers>({})

  function setDirectAnswer(id: string, answer: Answers[string]) {
    setAnswers((all) => ({ ...all, [id]: answer }))
  }
  function choose(id: string, answer: Answers[string]) {
    setDirectAnswer(id, answer)
    setCustomAnswers((all) => ({ ...all, [id]: '' }))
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
      setCustomAnswers((all) => ({ ...all, [id]: text }))
      const chosen = answers[id]
      if (text && chosen?.length) setDirectAnswer(id, typeof chosen === 'string' ? '' : [])
    },
    buildResponse: (overrides?: Answers) => buildUserInputResponse(form, answers, customAnswers, overrides),
  }
}
