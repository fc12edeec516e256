/*
 * Asks the host for the rules of a session, validates the answer and shows them as a list.
 * Loading, a failed request, an unreadable answer and an empty list each have their own display,
 * so that a failure never looks like "No rules".
 */
import { Spinner } from '@heroui/react/spinner'
import * as z from 'zod'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'

/**
 * Only the name and path are required. `scope` and `trigger` accept anything, so an unfamiliar
 * value there doesn't make the whole list invalid.
 */
const RulesSchema = z.array(
  z.object({
    name: z.string().min(1),
    path: z.string().min(1),
    scope: z.unknown().optional(),
    trigger: z.unknown().optional(),
  }),
)
type Rules = z.infer<typeof RulesSchema>

/**
 * Loads the rules each time it is mounted. If one entry is invalid, shows none, because an incomplete list
 * would be misleading.
 */
export function SessionRuleList({ threadId, actionId }: { threadId: string; actionId: string }) {
  const { value: rules, error } = useLoaded(
    [threadId, actionId],
    async () => {
      const answer = await callHost('invokeThreadSessionAction', { threadId, actionId, payload: {} })
      // A missing or invalid list becomes 'malformed' and not undefined, because undefined without
      // an error means that the rules are still loading and shows the spinner.
      return RulesSchema.safeParse(answer.rules).data ?? 'malformed'
    },
    { onFailure: showFailure },
  )

  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-xs font-medium text-muted">{t('Session rules')}</h3>
      {rules === undefined && error === undefined && <Spinner size="sm" />}
      {(rules === 'malformed' || error !== undefined) && (
        <p role="alert" className="text-warning">
          {rules === 'malformed' ? t("The rules couldn't be read.") : t("The rules couldn't be loaded.")}
        </p>
      )}
      {Array.isArray(rules) && rules.length === 0 && <p className="text-muted">{t('No rules')}</p>}
      {Array.isArray(rules) && rules.length > 0 && (
        <ul className="flex max-h-80 flex-col gap-1 overflow-y-auto">
          {rules.map((rule) => (
            <SessionRuleRow key={`${rule.name}:${rule.path}`} {...rule} />
          ))}
        </ul>
      )}
    </section>
  )
}

/**
 * Shows one rule with the facts that are recognized. A project rule with the trigger `always_on`
 * reads "Project · Always on". Other values become false and are filtered out, which can leave the
 * line empty.
 */
function SessionRuleRow({ name, path, scope, trigger }: Rules[number]) {
  const facts = [
    scope === 'global' && t('Global'),
    scope === 'project' && t('Project'),
    trigger === 'always_on' && t('Always on'),
  ]
  return (
    <li className="rounded-md bg-default p-2 text-xs text-muted">
      <p className="text-sm font-medium text-foreground">{name}</p>
      <p className="font-mono wrap-anywhere">{path}</p>
      <p>{facts.filter(Boolean).join(' · ')}</p>
    </li>
  )
}
