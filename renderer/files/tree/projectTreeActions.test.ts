/*
 * Runs one drag move against a fake host and then presses the button in its toast. The first call
 * moves the file into the root folder, and the second one must carry the moved path and the old
 * parent folder.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { toast } from '../../frame/toast/toast.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { testProject } from '../../state/app/testStore.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { projectTreeActions } from './projectTreeActions.ts'

afterEach(stopFakeHosts)

it('moves a dragged file back when the user presses Undo', async () => {
  const { called } = startFakeHost({ moveProjectEntry: () => undefined })
  const told = vi.spyOn(toast, 'info')
  const root = makeFilesRootContext(testProject('p', { name: 'shop' }))
  const tree = projectTreeActions({
    root,
    isReadOnly: false,
    onSelectFile: () => undefined,
    onPinFile: undefined,
    setDraft: () => undefined,
  })
  await tree.moveEntry('src/a.ts', '')
  expect(told).toHaveBeenCalledExactlyOnceWith('Moved to shop.', expect.anything())
  told.mock.calls[0]?.[1]?.actionProps?.onPress?.()
  // The press isn't awaited, so the test polls until the second host call is recorded.
  await vi.waitFor(() => expect(called('moveProjectEntry')).toHaveLength(2))
  expect(called('moveProjectEntry')[1]).toMatchObject({ path: 'a.ts', nextParentPath: 'src' })
})
