/*
 * Writes the new configuration to the store, then decides the remaining steps from the thread as
 * it was before. An unknown thread changes nothing, and only gui threads store the chosen model or
 * send permissions.
 */
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { permissionsOf, type ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { storeChosenModel } from '../../submissions/chosenModel.ts'
import { showThreadStatus } from '../messages/showThreadStatus.ts'
import { sendThreadPermissions } from './sendThreadPermissions.ts'

/**
 * Changes a thread's configuration. Also clears the thread's error, because the new configuration may work.
 */
export function applyThreadConfigChange(threadId: string, config: ThreadConfig): void {
  const { threads, updateThreadConfig } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (!thread) return
  updateThreadConfig(threadId, config)
  if (thread.presentationMode === 'gui') storeChosenModel(thread, config)
  // The thread was read before the update, so its config is the previous one. Changing just the
  // model, for example, sends no permissions.
  const changesPermissions = !isSameData(permissionsOf(thread.config), permissionsOf(config))
  if (changesPermissions && thread.presentationMode === 'gui') sendThreadPermissions(threadId, thread.config)
  if (thread.status === 'error') showThreadStatus(threadId, { status: 'idle', attention: 'none' })
}
