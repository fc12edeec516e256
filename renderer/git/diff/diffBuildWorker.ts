/*
 * Answers each request with one result per item, in the same order, under the id by which the
 * sender finds its waiting call.
 */
import { setEnableFastDiffTemplate } from '@git-diff-view/core'
import { buildDiffFile, type DiffBuildReply, type DiffBuildRequest } from './buildDiffFile.ts'

addEventListener('message', ({ data }: MessageEvent<DiffBuildRequest>) => {
  const { id, items, theme = 'dark', fastTemplates = true } = data
  setEnableFastDiffTemplate(fastTemplates)
  postMessage({ id, results: items.map((item) => buildDiffFile(item, theme)) } satisfies DiffBuildReply)
})
