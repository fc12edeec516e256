import { DiffFile, highlighter } from '@git-diff-view/core'
import { showTurning } from '../../frame/text/showHidden.ts'

export type DiffTheme = 'light' | 'dark'

/** The diff of one file. An added file has "/dev/null" as its old name, a deleted one as its new name. */
export type DiffBuildItem = {
  key: string
  oldName: string
  newName: string
  fileLang: string
  oldContent?: string
  newContent?: string
  diff: string
}

export type DiffBuildResult = {
  key: string
  data: { newFile: { fileName: string; fileLang: string; content: string | null }; hunks: string[] }
  /** Null if the diff is blank or can't be built. */
  bundle: ReturnType<DiffFile['_getFullBundle']> | null
}

export type DiffBuildRequest = {
  id: number
  items: DiffBuildItem[]
  theme?: DiffTheme
  fastTemplates?: boolean
}
export type DiffBuildReply = { id: number; results: DiffBuildResult[] }

/** Parses, highlights and lays out one diff. Returns plain data, so that it can run in a worker. */
export function buildDiffFile(item: DiffBuildItem, theme: DiffTheme): DiffBuildResult {
  const { key, oldName, newName, fileLang } = item
  const [oldContent, newContent] = [item.oldContent, item.newContent].map((text) =>
    text === undefined ? null : showTurning(text),
  ) as [string | null, string | null]
  const diff = showTurning(item.diff)
  const data = { newFile: { fileName: newName, fileLang, content: newContent }, hunks: [diff] }
  if (!/\S/.test(diff)) return { key, data, bundle: null }
  try {
    const file = DiffFile.createInstance({
      oldFile: { fileName: oldName, fileLang, content: oldContent },
      ...data,
    })
    file.initTheme(theme)
    file.initRaw()
    file.initSyntax({ registerHighlighter: highlighter })
    file.buildSplitDiffLines()
    file.buildUnifiedDiffLines()
    // The diff library doesn't throw for a malformed diff, but finds no lines in it.
    const bundle = file.unifiedLineLength > 0 ? file._getFullBundle() : null
    file.clear()
    return { key, data, bundle }
  } catch {
    return { key, data, bundle: null }
  }
}
