/*
 * Shows the learned entries from the shared settings and lets the user change their tags or forget
 * them. Both actions go through change(), which marks the row as busy, calls the host and writes
 * the returned list back to the shared settings. The component holds no copy of the entries, so
 * the rows change once the settings do.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { CrossagentSelectionUsage } from '../../contracts/records/agents/modelPicks.ts'
import {
  applyDesktopSettingsPatch,
  useSharedSettingsStore,
} from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { CrossagentTagEditor, normalizeTags } from './CrossagentTagEditor.tsx'
import { describeSelection } from './describeSelection.ts'

/** Lists which agents did well at which kinds of tasks, as recorded by the host. */
export function CrossagentMemoryList({ statuses }: { statuses: readonly AgentStatus[] }) {
  const learned = useSharedSettingsStore((settings) => settings.crossagentSelectionUsage)
  const [busyKey, setBusyKey] = useState<string>()
  // Entries without tags say nothing about kinds of tasks, so they are left out. The rest are
  // sorted by last use, newest first.
  const entries = learned
    .filter(({ tags = [] }) => tags.length > 0)
    .toSorted((a, b) => b.lastUsedAt - a.lastUsedAt)

  // Runs one host call for the row identified by `key`. `work` must resolve to the complete usage
  // list, not just the changed entry, because the result replaces the stored list. `failure` is
  // the title shown if the call fails.
  async function change(
    key: string,
    failure: string,
    work: () => Promise<CrossagentSelectionUsage[]>,
  ): Promise<void> {
    setBusyKey(key)
    try {
      // The patch is applied only after the host has answered. If the call fails, the settings and
      // the visible rows stay as they were.
      applyDesktopSettingsPatch({ crossagentSelectionUsage: await work() })
    } catch (error) {
      showFailure(error, { title: failure })
    }
    // Reached after a failure too, because the error is handled above and not thrown again.
    setBusyKey(undefined)
  }

  if (entries.length === 0) return <p className="text-xs text-muted">{t('Nothing learned yet.')}</p>
  return (
    <ul className="divide-y divide-separator">
      {entries.map((learnedEntry) => {
        const { agentKind, modelId, effort, fast, tags = [], explicitFields, count } = learnedEntry
        // Identifies the entry to the host and, as JSON, serves as the row key and busy key.
        // `count` and `lastUsedAt` are left out, so using an agent again doesn't change the key.
        // Changing the tags does.
        const entry = { agentKind, modelId, effort, fast, tags, explicitFields }
        const key = JSON.stringify(entry)
        // Falls back to the agent kind if the entry's agent isn't among the statuses.
        const agentLabel = statuses.find(({ kind }) => kind === agentKind)?.label ?? agentKind
        return (
          <li key={key} className="flex items-center gap-1 py-2 text-xs text-muted">
            <div className="min-w-0 flex-1">
              <p className="truncate text-sm text-foreground">{agentLabel}</p>
              <p className="truncate">{describeSelection([modelId], { effort, fast })}</p>
              <p className="truncate">
                {normalizeTags(tags)
                  .map((tag) => `#${tag}`)
                  .join(' · ')}
              </p>
            </div>
            <span className="tabular-nums">
              {t('{count, plural, one {used once} other {used # times}}', { count })}
            </span>
            <CrossagentTagEditor
              agentLabel={agentLabel}
              tags={tags}
              isBusy={busyKey === key}
              onChange={(next) =>
                void change(key, t("The tags weren't changed."), () =>
                  callHost('updateCrossagentMemoryEntryTags', { entry, tags: next }),
                )
              }
            />
            <IconButton
              size="sm"
              label={t('Forget {agentLabel}', { agentLabel })}
              isPending={busyKey === key}
              onPress={() =>
                void change(key, t("The entry wasn't removed."), () =>
                  callHost('removeCrossagentMemoryEntry', { entry }),
                )
              }
            >
              <Trash2 />
            </IconButton>
          </li>
        )
      })}
    </ul>
  )
}
