/*
 * Shows a review guide one step at a time, with the controls to have an agent write it.
 * `useReviewGuide` gives the stored record and its progress, `useGuideWriter` the choice of agent,
 * and `generate` passes the second to the first. The panel itself holds just the position in the
 * guide. A guide for another diff stays readable, but its steps then lose their excerpts and the
 * buttons that ask an agent.
 */
import { ArrowLeft, ArrowRight, Eye, FileDiff, Route, Sparkles } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { PrReviewGuideStop } from '../../../../contracts/records/git/reviewGuide.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { Select } from '../../../../frame/controls/select/Select.tsx'
import { TextArea } from '../../../../frame/controls/TextArea.tsx'
import { t } from '../../../../frame/text/t.ts'
import { ForgeMarkdown } from '../../parts/ForgeMarkdown.tsx'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import { useGuideWriter } from './useGuideWriter.ts'
import { type PrReviewGuideInput, useReviewGuide } from './useReviewGuide.ts'

type Props = {
  input: PrReviewGuideInput
  /** Whether the pull request is still loading. */
  disabled: boolean
  /**
   * Locks writing a guide and asking about it. Reading the steps and opening files still work.
   */
  readOnly: boolean
  /**
   * Adds space at the end of the step bar, so that a floating button doesn't cover its controls.
   * Has no effect inside a flow root.
   */
  reserveAskButtonSpace: boolean
  /** The hash of the current diff. A guide that was written for another diff is shown as outdated. */
  diffHash: string | undefined
  /**
   * Gets the part of the guide to ask about, as JSON text. If undefined, the buttons for asking
   * aren't shown.
   */
  onAskAgent: ((material: string) => void) | undefined
  onSelectFile: (path: string) => void
  /**
   * Takes the place of the Next button on the last step.
   */
  finishReview: ReactNode
}

export function PrReviewGuidePanel(props: Props) {
  const { input, disabled, readOnly } = props
  // Inside a flow root, the panel takes its natural height and leaves scrolling to its
  // surroundings. Elsewhere it fills the height and scrolls its content, while the step bar stays
  // in view.
  const isFlow = usePrFlowRoot() !== undefined
  const guiding = useReviewGuide(input, { disabled, readOnly })
  const writing = useGuideWriter(input.projectLocation)
  const [index, setIndex] = useState(0)
  const { record, isBusy, isWriting } = guiding
  const { guide } = record ?? {}
  // Either sign is enough: the stored flag or a different hash. While the current diff isn't
  // loaded, its hash is undefined, so a guide with a stored hash counts as outdated until then.
  const isStale = guide !== undefined && (record?.stale || record?.diffHash !== props.diffHash)
  const stops = guide?.stops ?? []
  // Keeps the position valid when a shorter guide arrives: index 5 with 3 stops shows stop 2.
  // Without stops this is -1, which finds no stop, so neither a step nor the step bar is rendered.
  // As the key of `Stop`, it also gives each step a fresh component.
  const shown = Math.min(index, stops.length - 1)
  const stop = stops[shown]
  // Covers the controls for writing. Steps get a narrower lock without the two busy flags, so the
  // user can ask about the old guide while a new one is written.
  const isLocked = readOnly || isBusy || isWriting

  // Goes back to the first step only if `guiding.generate` reports success. Otherwise the user
  // keeps their place in the guide that is still shown.
  async function generate(): Promise<void> {
    const writer = writing.writer()
    // There is no writer if no agent can be chosen, and then nothing is started.
    if (writer && (await guiding.generate(writer))) setIndex(0)
  }

  return (
    <div className={`flex flex-col ${isFlow ? '' : 'h-full min-h-0'}`}>
      <div className={isFlow ? '' : 'min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]'}>
        <div className="mx-auto flex max-w-3xl flex-col gap-5 px-6 py-4 text-sm">
          <WriterControls
            writing={writing}
            isLocked={isLocked}
            isPending={(isBusy && !disabled) || isWriting}
            canGenerate={!isLocked && !disabled && writing.agent !== undefined}
            hasGuide={guide !== undefined}
            onGenerate={() => void generate()}
          />
          {guiding.error && (
            <div className="flex items-center gap-3">
              <FormError text={guiding.error} />
              <Button size="sm" variant="secondary" isDisabled={isBusy || disabled} onPress={guiding.retry}>
                {t('Try again')}
              </Button>
            </div>
          )}
          {isWriting && <p role="status">{t('An agent is writing the guide. This takes a few minutes.')}</p>}
          {record?.status === 'failed' && <FormError text={t("The guide couldn't be written.")} />}
          {isStale && (
            <p role="status" className="text-warning">
              {t('The pull request has changed since this guide was written.')}
            </p>
          )}
          {guide && <ForgeMarkdown text={guide.summary} />}
          {stop && (
            <Stop
              key={shown}
              stop={stop}
              isStale={isStale}
              isLocked={disabled || readOnly}
              onAskAgent={props.onAskAgent}
              onSelectFile={props.onSelectFile}
            />
          )}
        </div>
      </div>
      {stop && (
        <nav
          aria-label={t('Steps of the guide')}
          className={`flex items-center justify-center gap-3 border-t border-border p-2 ${props.reserveAskButtonSpace && !isFlow ? 'pe-20' : ''}`}
        >
          <Button variant="ghost" isDisabled={shown === 0} onPress={() => setIndex(shown - 1)}>
            <ArrowLeft /> {t('Previous')}
          </Button>
          <span className="text-xs text-muted tabular-nums">
            {t('{position} of {total}', { position: shown + 1, total: stops.length })}
          </span>
          {shown < stops.length - 1 ? (
            <Button onPress={() => setIndex(shown + 1)}>
              {t('Next')} <ArrowRight />
            </Button>
          ) : (
            props.finishReview
          )}
        </nav>
      )}
    </div>
  )
}

/**
 * `isLocked` blocks the inputs, while `canGenerate` concerns just the button. While the pull
 * request loads, the user can already choose an agent and type instructions, but can't start yet.
 */
type ControlsProps = {
  writing: ReturnType<typeof useGuideWriter>
  isLocked: boolean
  /**
   * Shows progress on the button. The panel leaves out the busy state of a pull request that is
   * still loading, so that it doesn't look like a guide being written.
   */
  isPending: boolean
  canGenerate: boolean
  hasGuide: boolean
  onGenerate: () => void
}

/**
 * Keeps no state of its own: the agent, the model and the instructions live in `writing`, from
 * where `generate` reads them. The model can be chosen only once there is an agent, because the
 * list of models comes from its capabilities.
 */
function WriterControls({ writing, isLocked, isPending, canGenerate, hasGuide, onGenerate }: ControlsProps) {
  const { agent, candidates } = writing
  // Serves as both the placeholder and the accessible name, since the field has no visible label.
  const label = t('What the guide should focus on')
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-end gap-2">
        <Select
          aria-label={t('Agent')}
          isDisabled={isLocked}
          options={candidates.map(({ kind, label: name }) => ({ id: kind, label: name }))}
          value={agent?.kind}
          onChange={writing.pickAgent}
        />
        {agent && (
          <Select
            aria-label={t('Model')}
            isDisabled={isLocked}
            options={agent.capabilities.models.map(({ id, label: name }) => ({ id, label: name }))}
            value={writing.model}
            onChange={writing.pickModel}
          />
        )}
        <Button isPending={isPending} isDisabled={!canGenerate} onPress={onGenerate}>
          <Route /> {hasGuide ? t('Write a new guide') : t('Write a guide')}
        </Button>
      </div>
      <TextArea
        autoSize
        fullWidth
        maxRows={4}
        rows={1}
        aria-label={label}
        placeholder={label}
        disabled={isLocked}
        value={writing.instructions}
        onChange={({ target }) => writing.setInstructions(target.value)}
      />
      {candidates.length === 0 && (
        <p className="text-xs text-muted">{t('No agent on this machine can write a guide.')}</p>
      )}
    </div>
  )
}

/**
 * `isStale` and `isLocked` act differently: a stale guide hides the buttons for asking, and a lock
 * just disables them.
 */
type StopProps = Pick<Props, 'onAskAgent' | 'onSelectFile'> & {
  stop: PrReviewGuideStop
  isStale: boolean
  isLocked: boolean
}

/**
 * Shows one step with its files, questions and code excerpts. The file buttons work even for an
 * outdated guide, because they open a path and don't depend on line numbers.
 */
function Stop({ stop, isStale, isLocked, onAskAgent, onSelectFile }: StopProps) {
  const { title, body, files, questions, lookClosely } = stop
  // Returns a press handler and doesn't ask right away, which is why it is called while rendering.
  // Each button sends a different part: the whole step, one question with the step, or one excerpt
  // with the title and the body but without the file list.
  const ask = (material: object) => () => onAskAgent?.(JSON.stringify(material, null, 2))
  // An outdated step describes code that may have changed, so it isn't offered as material. The
  // excerpts are hidden for the same reason.
  const canAsk = onAskAgent !== undefined && !isStale
  return (
    <article className="flex flex-col gap-3">
      <header className="flex flex-wrap items-center gap-2">
        <h2 className="text-base font-semibold">{title}</h2>
        {lookClosely && (
          <span className="flex items-center gap-1 rounded-sm bg-warning/15 px-1.5 text-xs text-warning">
            <Eye aria-hidden className="size-3.5" /> {t('Look closely')}
          </span>
        )}
      </header>
      <ForgeMarkdown text={body} />
      <div className="flex flex-wrap gap-1.5">
        {files.map((path) => (
          <Button
            key={path}
            size="sm"
            variant="secondary"
            className="max-w-full font-mono"
            onPress={() => onSelectFile(path)}
          >
            <FileDiff />
            <span className="truncate">{path}</span>
          </Button>
        ))}
      </div>
      {canAsk && (
        <div className="flex flex-col items-start gap-1">
          <Button size="sm" variant="ghost" isDisabled={isLocked} onPress={ask({ title, body, files })}>
            <Sparkles /> {t('Ask an agent')}
          </Button>
          {questions.map((question) => (
            <Button
              key={question}
              size="sm"
              variant="ghost"
              className="h-auto max-w-full py-1 text-start whitespace-normal"
              isDisabled={isLocked}
              onPress={ask({ question, title, body, files })}
            >
              <Sparkles /> {question}
            </Button>
          ))}
        </div>
      )}
      {!isStale &&
        stop.excerpts.map((excerpt) => (
          <figure
            key={`${excerpt.path}:${excerpt.startLine}`}
            className="overflow-hidden rounded-md border border-border"
          >
            <figcaption className="flex items-center gap-2 border-b border-border px-3 py-1 font-mono text-xs text-muted">
              <span className="min-w-0 flex-1 truncate">
                {excerpt.path}:{excerpt.startLine}–{excerpt.endLine}
              </span>
              {canAsk && (
                <Button
                  size="sm"
                  variant="ghost"
                  isDisabled={isLocked}
                  onPress={ask({ title, body, excerpt })}
                >
                  <Sparkles /> {t('Ask an agent')}
                </Button>
              )}
            </figcaption>
            <pre tabIndex={0} className="overflow-x-auto px-3 py-2 font-mono text-xs">
              <code>{excerpt.text}</code>
            </pre>
          </figure>
        ))}
    </article>
  )
}
