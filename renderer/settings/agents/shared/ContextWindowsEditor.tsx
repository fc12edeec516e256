import { X } from 'lucide-react'
import { useState } from 'react'
import {
  type ContextWindow,
  type ContextWindowRules,
  CONTEXT_WINDOWS_SETTING,
  contextWindowsEqual,
  parseContextWindow,
  readContextWindows,
  serializeContextWindows,
} from '../../../contracts/records/agents/contextWindows.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import {
  useAgentHostAdapter,
  useAgentKindSettings,
  useCanEditAgentSettings,
} from '../host/agentHostContext.tsx'
import { PanelForm, PanelSection, PlainInput, ResetButton } from './panelParts.tsx'
import { usePendingAction } from './usePendingAction.ts'

type Props = {
  agentKind: string
  wslDistros: readonly string[]
  rules: ContextWindowRules
  description: string
}

export function ContextWindowsEditor({ agentKind, wslDistros, rules, description }: Props) {
  const host = useAgentHostAdapter()
  const windows = readContextWindows(useAgentKindSettings(agentKind)[CONTEXT_WINDOWS_SETTING], rules)
  const [typed, setTyped] = useState('')
  const [pending, run] = usePendingAction()
  const canEdit = useCanEditAgentSettings()
  const isDisabled = !canEdit || pending !== undefined

  function save(operation: string, next: readonly ContextWindow[]) {
    void run(operation, async () => {
      const values = { [CONTEXT_WINDOWS_SETTING]: serializeContextWindows(next) }
      await host.saveAgentSettings(agentKind, values, { requireSuccess: true })
      await host.rediscoverAgents(wslDistros, { agentKinds: [agentKind] })
    })
  }

  function add() {
    if (isDisabled || !typed.trim()) return
    const added = parseContextWindow(typed, rules)
    if (!added)
      toast.warning(
        t('Enter a size from {min, number} to {max, number} tokens, such as 400k.', {
          min: rules.min,
          max: rules.max,
        }),
      )
    else if (windows.some(({ tokens }) => tokens === added.tokens))
      toast.warning(t('{size} is already in the list.', { size: added.label }))
    else {
      setTyped('')
      save(
        'add',
        [...windows, added].toSorted((a, b) => a.tokens - b.tokens),
      )
    }
  }

  return (
    <PanelSection
      title={t('Context windows')}
      description={description}
      actions={
        <ResetButton
          label={t('Reset context windows')}
          isDisabled={isDisabled || contextWindowsEqual(windows, rules.defaults)}
          isPending={pending === 'reset'}
          onPress={() => save('reset', rules.defaults)}
        />
      }
    >
      <div className="flex flex-wrap items-center gap-2">
        <ul className="flex flex-wrap gap-2">
          {windows.map(({ id, label }) => (
            <li key={id} className="flex items-center rounded-md bg-default-soft ps-2 text-sm tabular-nums">
              {label}
              <IconButton
                label={t('Remove {name}', { name: label })}
                isDisabled={isDisabled || windows.length === 1}
                isPending={pending === `remove:${id}`}
                onPress={() =>
                  save(
                    `remove:${id}`,
                    windows.filter((other) => other.id !== id),
                  )
                }
              >
                <X />
              </IconButton>
            </li>
          ))}
        </ul>
        <PanelForm className="flex gap-2" isEdited={typed.trim() !== ''} onSubmit={add}>
          <PlainInput
            aria-label={t('Context window to add')}
            className="w-32"
            placeholder={t('Such as 400k')}
            // Don't disable the field while a value is being added. It would lose the focus, but users often
            // add several values.
            disabled={!canEdit}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          <Button
            type="submit"
            variant="secondary"
            isDisabled={isDisabled || !typed.trim()}
            isPending={pending === 'add'}
          >
            {t('Add')}
          </Button>
        </PanelForm>
      </div>
    </PanelSection>
  )
}
