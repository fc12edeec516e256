/*
 * Lists the skills that the host suggests, and sends the user's decision on each one back to it.
 * One suggestion at a time can be edited, and its text is kept per project, apart from the loaded
 * list. A decision sends the edited text if there is any, and the suggestion leaves the list only
 * once the host has accepted the call. Decisions on different suggestions can overlap, because
 * each blocks only its own row.
 */
import { type KeyboardEvent, useState } from 'react'
import * as z from 'zod'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { lazy, text } from '../../../contracts/kit.ts'
import type { SkillSuggestion } from '../../../contracts/records/extensions/memory.ts'
import { askToDiscard } from '../../../frame/controls/askToDiscard.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'

/**
 * `onApproved` runs once the host has accepted an approval, but not after a dismissal, which adds
 * no skill.
 */
type Props = { projectId: string | undefined; onApproved: () => void }

/**
 * Allows 1 to 64 characters: first a lower-case letter or a digit, then also hyphens. So
 * `fix-tests` and `3d` pass, while `Fix`, `-fix` and `my skill` don't.
 */
const SKILL_NAME = /^[a-z\d][a-z\d-]{0,63}$/

/**
 * Optional, because usually nothing is being edited. The `id` ties the kept text to its suggestion
 * when the list is loaded again.
 */
const typedSuggestion = createTypedForm(
  'suggested-skill',
  lazy(() => z.object({ id: text, name: text, description: text, body: text }).optional()),
)

/** Shows new skills that the host suggests. Renders nothing if there are none. */
export function SkillSuggestionsPanel({ projectId, onApproved }: Props) {
  const {
    value: suggestions = [],
    error: readError,
    change,
  } = useLoaded(
    [projectId],
    async () => (await callHost('memoryCommand', { action: 'suggestions', projectId })) as SkillSuggestion[],
  )
  const [edit, setEdit] = typedSuggestion.useTyped(projectId, undefined)
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set())
  const [actionError, setError] = useState<string>()
  // There is room for one message, so a failed decision hides a failed load.
  const error = actionError ?? (readError === undefined ? undefined : translateErrorMessage(readError))

  async function decide(suggestion: SkillSuggestion, decision: 'approve' | 'dismiss'): Promise<void> {
    // The reason is only shown to the user, so it isn't sent back.
    const { why: _why, ...proposed } = suggestion
    const chosen = edit?.id === suggestion.id ? { ...edit, name: edit.name.trim() } : undefined
    // Edited fields replace the proposed ones. Spreading undefined adds nothing, so an unedited
    // suggestion goes out as the host proposed it.
    const answer = { ...proposed, ...chosen }
    // Only an approval needs a valid name. A suggestion with an unusable name can still be
    // dismissed.
    if (busy.has(suggestion.id) || (decision === 'approve' && !SKILL_NAME.test(answer.name))) return
    setBusy((ids) => new Set(ids).add(suggestion.id))
    setError(undefined)
    try {
      await callHost('memoryCommand', { action: 'suggestion', decision, ...answer })
      // Filters the list as it is now, not as it was before the call, because another decision may
      // have finished in between.
      change((list) => list.filter(({ id }) => id !== suggestion.id))
      // Reached only on success, so a failed call leaves the user's text in the fields.
      if (chosen) setEdit(undefined)
      if (decision === 'approve') onApproved()
    } catch (reason) {
      setError(translateErrorMessage(reason))
    }
    // Runs after a failure too, so that the user can try again.
    setBusy((ids) => new Set([...ids].filter((id) => id !== suggestion.id)))
  }

  async function leaveEdit(): Promise<void> {
    const proposed = suggestions.find(({ id }) => id === edit?.id)
    // Laying the edit over the suggestion makes `why` equal on both sides. So only a changed name,
    // description or body leads to the question.
    const isEdited = !isSameData({ ...proposed, ...edit }, proposed)
    if (!isEdited || (await askToDiscard())) setEdit(undefined)
  }

  function handleKeyDown(event: KeyboardEvent): void {
    // While an input method is composing text, Escape belongs to it and must not end the edit.
    if (event.key !== 'Escape' || isComposing(event)) return
    // Keeps the key from handlers further up, so that Escape leaves only the edit.
    event.stopPropagation()
    void leaveEdit()
  }

  // An error is shown even with an empty list. Otherwise, a failed load would look as if there
  // were no suggestions.
  if (suggestions.length === 0 && !error) return null
  return (
    <section aria-label={t('Suggested skills')} className="space-y-2">
      <h2 className={SETTINGS_HEADING_CLASS}>{t('Suggested skills')}</h2>
      <FormError text={error} />
      <ul className="divide-y divide-separator">
        {suggestions.map((suggestion) => {
          const { id, name, description, body, why } = suggestion
          const edited = edit?.id === id ? edit : undefined
          const isBusy = busy.has(id)
          return (
            <li key={id} className="space-y-2 py-2 text-xs text-muted">
              {edited ? (
                <div role="presentation" className="space-y-2" onKeyDown={handleKeyDown}>
                  <TextField
                    label={t('Name')}
                    value={edited.name}
                    onChange={(value) => setEdit({ ...edited, name: value })}
                  />
                  <TextField
                    label={t('Description')}
                    value={edited.description}
                    onChange={(value) => setEdit({ ...edited, description: value })}
                  />
                  <TextArea
                    fullWidth
                    aria-label={t('Steps')}
                    rows={6}
                    value={edited.body}
                    onChange={(event) => setEdit({ ...edited, body: event.target.value })}
                  />
                </div>
              ) : (
                <div>
                  <p className="text-sm font-medium text-foreground">{name}</p>
                  <p>{description}</p>
                </div>
              )}
              <p>{why}</p>
              <div className="flex gap-2">
                <Button
                  size="sm"
                  isDisabled={isBusy || (edited && !SKILL_NAME.test(edited.name.trim()))}
                  onPress={() => void decide(suggestion, 'approve')}
                >
                  {t('Approve')}
                </Button>
                <Button
                  size="sm"
                  variant="secondary"
                  isDisabled={isBusy}
                  onPress={() => setEdit(edited ? undefined : { id, name, description, body })}
                >
                  {edited ? t('Cancel') : t('Edit')}
                </Button>
                <Button
                  size="sm"
                  variant="ghost"
                  isDisabled={isBusy}
                  onPress={() => void decide(suggestion, 'dismiss')}
                >
                  {t('Dismiss')}
                </Button>
              </div>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
