import { Input } from '@heroui/react/input'
import { CircleHelp } from 'lucide-react'
import { useId } from 'react'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { QuestionFormHeader, QuestionStepTabs } from '../formKit/QuestionFormHeader.tsx'
import { QuestionFormFooter, QuestionFormShell } from '../formKit/QuestionFormShell.tsx'
import { QuestionOptionList } from '../formKit/QuestionOptionList.tsx'
import type { RequestFormProps } from '../types.ts'
import type { QuestionFormController } from './useQuestionFormController.ts'
import { isAnswered, type UserInputQuestion } from './userInputForm.ts'

type Props = Omit<RequestFormProps, 'threadId' | 'requestId'> & {
  controller: QuestionFormController
  onDecline?: () => void
}

export function QuestionForm({ controller, isDisabled, isPending, onSubmit, onDecline }: Props) {
  const formId = useId()
  const { questions, activeIndex, answers, customAnswers, allAnswered } = controller
  const active = questions[activeIndex] ?? questions[0]
  if (!active) return null
  const { id, header, question, options, multiSelect, isSecret } = active
  const hasAnswer = (each: UserInputQuestion) => isAnswered(each, answers, customAnswers)
  const isLastStep = activeIndex >= questions.length - 1
  const submit = () => allAnswered && onSubmit(controller.buildResponse(), 'answered')

  function handleChoose(optionId: string, submits: boolean) {
    if (multiSelect) return controller.toggleMultiSelect(id, optionId)
    controller.selectSingleChoice(id, optionId)
    const isComplete = questions.every((each) => each.id === id || hasAnswer(each))
    if (submits && isLastStep && isComplete)
      onSubmit(controller.buildResponse({ [id]: optionId }), 'answered')
  }

  const field = { 'aria-label': question, fullWidth: true, disabled: isDisabled }
  const steps = questions.map((each) => ({ id: each.id, label: each.header, answered: hasAnswer(each) }))
  return (
    <QuestionFormShell
      formId={formId}
      activeStepId={id}
      isLastStep={isLastStep}
      canAdvance={hasAnswer(active)}
      isDisabled={isDisabled}
      onAdvance={() => controller.setActiveIndex(activeIndex + 1)}
      onSubmit={submit}
      header={
        <QuestionFormHeader
          icon={CircleHelp}
          title={header}
          description={header === question ? undefined : question}
          hint={multiSelect && t('Choose all that apply.')}
          tabs={
            steps.length > 1 && (
              <QuestionStepTabs
                steps={steps}
                activeIndex={activeIndex}
                isDisabled={isDisabled}
                onSelect={controller.setActiveIndex}
              />
            )
          }
        />
      }
      footer={
        <QuestionFormFooter
          formId={formId}
          isLastStep={isLastStep}
          canSubmit={isLastStep ? allAnswered : hasAnswer(active)}
          isDisabled={isDisabled}
          isPending={isPending}
          onSubmitEarly={allAnswered ? submit : undefined}
          onDecline={onDecline}
        />
      }
    >
      <div key={id} data-question-step className={options ? '' : 'pl-6'}>
        {options ? (
          <QuestionOptionList
            label={header}
            options={options}
            value={answers[id] ?? ''}
            multiSelect={multiSelect}
            isDisabled={isDisabled}
            onChoose={handleChoose}
            customAnswer={{
              'aria-label': question,
              isSecret,
              value: customAnswers[id] ?? '',
              replaced: controller.replacedText(id),
              onChange: (text) => controller.setCustomAnswer(id, text),
            }}
          />
        ) : isSecret ? (
          <Input
            type="password"
            autoComplete="off"
            value={String(answers[id] ?? '')}
            onChange={({ target }) => controller.setDirectAnswer(id, target.value)}
            {...field}
          />
        ) : (
          <TextArea
            autoSize
            maxRows={6}
            data-writes-on
            className="min-h-[calc(2lh+0.75rem)]"
            placeholder={t('Type your answer')}
            value={customAnswers[id] ?? ''}
            onChange={({ target }) => controller.setCustomAnswer(id, target.value)}
            {...field}
          />
        )}
      </div>
    </QuestionFormShell>
  )
}
