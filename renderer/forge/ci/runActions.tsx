/*
 * Builds the menu entries for CI runs. The state of the run and the read-only flag decide which
 * entries are enabled, while the work itself is left to the handlers that the caller passes in.
 */
import { Ban, ExternalLink, RefreshCw, RotateCcw, RotateCw, Trash2 } from 'lucide-react'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import type { ActionMenuItem } from '../pull-requests/parts/ResponsiveActionMenu.tsx'
import { isRunCompleted, isRunFailed } from './runState.ts'

export type RunHandlers = {
  /** Whether this device may only view runs. */
  isReadOnly: boolean
  /**
   * With `failedOnly`, only the failed jobs are repeated. The menu ignores the result, so the
   * handler has to report errors itself.
   */
  onRerun: (run: ActionsRun, failedOnly: boolean) => unknown
  onCancel: (run: ActionsRun) => unknown
  /** Asks for confirmation first. */
  onDelete: (run: ActionsRun) => void
}

/**
 * Cancelling needs an unfinished run, restarting and deleting a completed one. These entries stay
 * in the menu when disabled, but the one for failed jobs is left out unless it applies.
 */
export function runMenuItems(
  run: ActionsRun,
  { isReadOnly, onRerun, onCancel, onDelete }: RunHandlers,
): ActionMenuItem[] {
  const isCompleted = isRunCompleted(run)
  return [
    {
      id: 'cancel',
      label: t('Cancel run'),
      icon: <Ban />,
      disabled: isReadOnly || isCompleted,
      onSelect: () => void onCancel(run),
    },
    {
      id: 'rerun',
      label: t('Run all jobs again'),
      icon: <RotateCw />,
      disabled: isReadOnly || !isCompleted,
      onSelect: () => void onRerun(run, false),
    },
    ...(isRunFailed(run) && !isReadOnly ? [rerunFailedItem(run, onRerun)] : []),
    {
      id: 'delete',
      label: t('Delete run'),
      icon: <Trash2 />,
      danger: true,
      disabled: isReadOnly || !isCompleted,
      onSelect: () => onDelete(run),
    },
  ]
}

/**
 * Checks only that the run is completed. Callers decide whether it failed and whether this device
 * may restart it.
 */
export function rerunFailedItem(run: ActionsRun, onRerun: RunHandlers['onRerun']): ActionMenuItem {
  return {
    id: 'rerun-failed',
    label: t('Run failed jobs again'),
    icon: <RotateCcw />,
    disabled: !isRunCompleted(run),
    onSelect: () => void onRerun(run, true),
  }
}

/**
 * Returns an array, so that a missing URL simply adds no entry when the result is spread into a
 * menu.
 */
export function openOnForgeItem(url: string | undefined): ActionMenuItem[] {
  if (!url) return []
  const onSelect = () => openExternalWithToast(url)
  return [{ id: 'open', label: t('Open on GitHub'), icon: <ExternalLink />, onSelect }]
}

export const refreshItem = (onSelect: () => void): ActionMenuItem => ({
  id: 'refresh',
  label: t('Refresh'),
  icon: <RefreshCw />,
  onSelect,
})
