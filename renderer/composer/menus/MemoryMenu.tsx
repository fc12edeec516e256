/*
 * Shows the memory settings as a menu page. State and setters come from one hook, so the page
 * keeps nothing itself and a switch moves only once the hook returns the new value.
 */
import { t } from '../../frame/text/t.ts'
import { ActionRow, MenuPage, SwitchRow } from './menuRows.tsx'
import { useThreadMemoryMode } from './useThreadMemoryMode.ts'

type Props = { threadId?: string | undefined; hostKey?: string | undefined; onManage?: () => void }

export function MemoryMenu({ threadId, hostKey, onManage }: Props) {
  const { enabled, learning, status, remote, statusText, setMemorySettings, setThreadMode } =
    useThreadMemoryMode(threadId, hostKey)
  // Only show the switches for learning if the host has reported that it can learn from threads. The status
  // of a paired host isn't loaded.
  const canLearn = status?.learning === true
  // Turning memory off disables both learning switches but leaves their stored values alone. The
  // thread's switch also needs a thread and an agent on this machine. It is on for each mode but
  // `recall`, so a thread without a stored mode shows as learning.
  return (
    <MenuPage label={t('Memory')} caption={statusText}>
      <SwitchRow
        id="memory-enabled"
        label={t('Use memory')}
        isOn={enabled}
        onToggle={(isOn) => setMemorySettings({ enabled: isOn })}
      />
      {canLearn && (
        <SwitchRow
          id="memory-learning"
          label={t('Learn from threads')}
          isOn={learning}
          isDisabled={!enabled}
          onToggle={(isOn) => setMemorySettings({ learning: isOn })}
        />
      )}
      {canLearn && threadId && !remote && (
        <SwitchRow
          id="memory-thread"
          label={t('Learn from this thread')}
          isOn={status !== undefined && status.threadMode !== 'recall'}
          isDisabled={!enabled || !status}
          onToggle={setThreadMode}
        />
      )}
      {onManage && <ActionRow id="memory-settings" label={t('Memory settings')} onAction={onManage} />}
    </MenuPage>
  )
}
