import * as z from 'zod'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { ProjectLocationSchema } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { typedStorage } from '../../state/persistence/typedStorage.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { guardUnsavedChanges } from './unsavedChanges.ts'

const KEY = 'quorvane-unsaved-files'
/** Delayed, because storing a long file on each key press would be slow. */
const WRITE_AFTER_MS = 500

const KeptSchema = z.object({
  rootContext: z.object({
    projectId: z.string(),
    projectName: z.string(),
    projectLocation: ProjectLocationSchema,
    rootLabel: z.string(),
    worktreePath: z.string().optional(),
    remoteServerId: z.string().optional(),
  }),
  buffers: z.array(
    z.object({
      path: z.string(),
      modifiedAtMs: z.number(),
      content: z.string(),
      savedContent: z.string(),
      lineEnding: z.enum(['lf', 'crlf']),
      hasBom: z.boolean(),
    }),
  ),
})

/**
 * Stores unsaved text, so that it survives a reload or a crash of the page. It isn't needed when the user
 * closes the window, because the app asks about unsaved changes then.
 */
export function keepUnsavedText(): void {
  restore()
  let timer: ReturnType<typeof setTimeout> | undefined
  const write = () => {
    clearTimeout(timer)
    timer = undefined
    const { rootContext, buffers } = useFileEditorStore.getState()
    const unsaved = Object.values(buffers).filter(({ isDirty }) => isDirty)
    try {
      if (!rootContext || unsaved.length === 0) typedStorage().removeItem(KEY)
      else typedStorage().setItem(KEY, JSON.stringify(KeptSchema.parse({ rootContext, buffers: unsaved })))
    } catch {
      // The storage is full or not available. The app still asks about unsaved changes before it closes.
    }
  }
  useFileEditorStore.subscribe(({ buffers }, former) => {
    if (buffers !== former.buffers) timer ??= setTimeout(write, WRITE_AFTER_MS)
  })
  window.addEventListener('pagehide', () => timer !== undefined && write())
}

function restore(): void {
  let kept
  try {
    kept = KeptSchema.safeParse(parseJson(typedStorage().getItem(KEY) ?? '')).data
  } catch {
    return
  }
  if (!kept || kept.buffers.length === 0) return
  const { rootContext, buffers } = kept
  const tabs = buffers.map(({ path }) => path)
  useFileEditorStore.setState({
    rootContext,
    tabs,
    activePath: tabs[0]!,
    buffers: Object.fromEntries(
      buffers.map((buffer) => [
        buffer.path,
        { ...buffer, status: 'ready' as const, isDirty: true, isLoading: false },
      ]),
    ),
  })
  guardUnsavedChanges()
  toast.info(t('{name} has unsaved changes in the editor.', { name: rootContext.rootLabel }), {
    timeout: 0,
    actionProps: {
      children: t('Show'),
      onPress: () => useFileEditorStore.getState().setOverlayMode('fullscreen'),
    },
  })
}
