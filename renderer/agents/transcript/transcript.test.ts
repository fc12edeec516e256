/*
 * Checks how transcript text is converted, mostly by comparing whole results. Texts that must
 * become links, segments or notices are paired with texts that must stay exactly as they were,
 * such as code and unfinished messages. The links built by one function are also read back by its
 * counterpart, and the last test goes through the lookup by provider kind.
 */
import { describe, expect, it } from 'vitest'
import { formatBackgroundTaskNotices } from './formatBackgroundTaskNotices.ts'
import { formatCodexFileCitations } from './formatCodexFileCitations.ts'
import {
  buildLocalLinkUrl,
  isDownloadableLocalHref,
  isLocalPathHref,
  LOCAL_FILE_LINK_BASE as BASE,
  parseLocalLinkUrl,
} from './localLinks.ts'
import { getProviderTranscriptHooks } from './providerTranscriptHooks.ts'
import { splitHtmlVisualFileReferences } from './splitHtmlVisualFileReferences.ts'

describe('local links', () => {
  it('are the same after being built and parsed', () => {
    // The name contains an apostrophe, a space, parentheses and an asterisk, which could disturb a
    // Markdown link, and `?` and `#`, which could end the path in a URL.
    const target = { kind: 'file', path: "/a/it's (1)*?#.txt", line: 12, endLine: 20 } as const
    expect(buildLocalLinkUrl(target)).not.toMatch(/['()* ]/)
    expect(parseLocalLinkUrl(buildLocalLinkUrl(target))).toEqual(target)
  })

  // Each entry breaks one rule: an empty query, an unknown name, an end without a start, a
  // duplicate, a number that isn't plain digits, a fragment, a broken escape and an unknown
  // version.
  it.each([
    'v2/a?',
    'v2/a?x=1',
    'v2/a?endLine=2',
    'v2/a?line=1&line=2',
    'v2/a?line=1e3',
    'v2/a#b',
    'v2/%E0',
    'v3/a',
  ])('are rejected if malformed: %s', (rest) => expect(parseLocalLinkUrl(BASE + rest)).toBeUndefined())

  it('can also be read in their older forms', () => {
    expect(parseLocalLinkUrl('quorvane:path:/a.txt:10-12')).toEqual({
      kind: 'file',
      path: '/a.txt',
      line: 10,
      endLine: 12,
    })
    // The same suffix is a line number for a file, but part of the name for a folder.
    expect(parseLocalLinkUrl('quorvane:folder:/a:10')).toEqual({ kind: 'folder', path: '/a:10' })
  })

  it('distinguish paths from web addresses, and downloads from files to open', () => {
    const hrefs = [
      'javascript:x',
      'C:x',
      'C:/x',
      'quorvane-local://localhost/x',
      'quorvane-local://local/x',
      'a\nb',
    ]
    // `C:x` lacks the slash after the drive, `localhost` merely begins with `local`, and a line
    // break rules out the last one.
    expect(hrefs.filter(isLocalPathHref)).toEqual(['C:/x', 'quorvane-local://local/x'])
    // The extension counts in capitals too. `.zip` has no name before the dot, and the web address
    // isn't local.
    expect(
      ['a/report.PDF', 'a/.zip', 'https://x/a.zip'].filter((href) => isDownloadableLocalHref(href)),
    ).toEqual(['a/report.PDF'])
  })
})

describe('markers of Codex', () => {
  // Covers both kinds of quotes, a line break between attributes, and an attribute that is read
  // but not used.
  const cite = ':codex-file-citation{kind=\'x\'\n path="/src/my_file.ts"}'

  it('turns citations in prose into links', () => {
    expect(formatCodexFileCitations(`See ${cite}.\n\nMore`)).toBe(
      `See [my\\_file.ts](${BASE}v2/%2Fsrc%2Fmy_file.ts).\n\nMore`,
    )
  })

  // The link's definition stands in a later paragraph, so that case fails if only the citation's
  // own paragraph is parsed.
  it.each([
    ['code around it', `\`\`\`\n${cite}\n\n\`\`\``],
    ['inline code around it', `\`${cite}\``],
    ['a link defined later', `[${cite}][a]\n\n[a]: /b`],
    ['a backslash before it', `\\${cite}`],
    ['a relative path', ':codex-file-citation{path="a.ts"}'],
    ['a repeated attribute', ':codex-file-citation{path="/a" path="/b"}'],
  ])("doesn't convert a citation with %s", (_name, text) => expect(formatCodexFileCitations(text)).toBe(text))

  it('extracts HTML pages from prose, but not from code', () => {
    // The title holds a real line break, which JSON doesn't allow in strings, so this also covers
    // the repair before parsing.
    const marker = '\uE200visualize\uE202{"path":"/a.HTML","title":"A\nB"}\uE201'
    expect(splitHtmlVisualFileReferences(`${marker} and \`${marker}\``)).toEqual([
      { kind: 'html-file', path: '/a.HTML', title: 'A\nB' },
      { kind: 'markdown', text: ` and \`${marker}\`` },
    ])
  })
})

describe('messages about background tasks', () => {
  const started = 'Background task started: npm test (task id: t1)'
  const completed = started.replace('started', 'completed')
  const notice = '> **Background task** — `t1`'

  // The two updates give no exit code, so their outcome comes from the status alone. The output
  // with four backticks needs a fence of five.
  it.each([
    ['a started task', `${started}\nNext`, `${notice}\nNext`],
    [
      'a completed task with its output',
      `${completed}\n\nExit code: 2\nDuration: 1.5 seconds\nOutput:\n\`\`\`\nno\n\`\`\`\nNext`,
      `${notice} (exit code 2)\n\n\`\`\`console\nno\n\`\`\`\nNext`,
    ],
    [
      'an update about a completed task',
      '## Background Task Update: `t1`\n<task_metadata>\nstatus: completed\n</task_metadata>',
      `${notice} (exit code 0)`,
    ],
    [
      'an update about a killed task',
      '## Background Task Update: t1\n<task_metadata>\nstatus: killed\n</task_metadata>',
      `${notice} (Failed)`,
    ],
    [
      'a message that contains a code fence',
      '<received_message>Task t1 finished\n````\nx</received_message>',
      `${notice}\n\n\`\`\`\`\`console\n\`\`\`\`\nx\n\`\`\`\`\``,
    ],
    [
      'a system message with output and errors',
      'The following is a <SYSTEM_MESSAGE> for you.\n\n<SYSTEM_MESSAGE>Task id "t1" exited with code 1\nStdout:\na\nStderr:\nb\nLog: file:///x</SYSTEM_MESSAGE>',
      `${notice} (exit code 1)\n\n\`\`\`console\na\nb\n\`\`\``,
    ],
  ])('become a notice: %s', (_name, text, expected) =>
    expect(formatBackgroundTaskNotices(text)).toBe(expected),
  )

  // A completed header with nothing after it counts as incomplete, unlike a started one. The code
  // block holds two formats, so more than one pass must respect it.
  it.each([
    ['they are incomplete', completed],
    ['their output is still arriving', `${completed}\nOutput:\n\`\`\`\nstill coming`],
    [
      'they are in a code block',
      `\`\`\`\n${started}\n<task_notification>Task t1</task_notification>\n\`\`\``,
    ],
    ['they are about something else', '<received_message>Hello</received_message>'],
  ])('stay unchanged if %s', (_name, text) => expect(formatBackgroundTaskNotices(text)).toBe(text))
})

it('finds the images of a Grok session', () => {
  const place = {
    projectLocation: { kind: 'windows', path: 'C:\\p' },
    sessionId: 's1',
    homeDir: 'C:\\Users\\a',
  } as const
  // The kind `grok:work` must find the hooks of `grok`. The backslashes in the home folder decide
  // the separator, and the project path becomes a single encoded folder name.
  expect(getProviderTranscriptHooks('grok:work')?.resolveMarkdownImageRoots?.(place)).toEqual([
    'C:\\Users\\a\\.grok\\sessions\\C%3A%5Cp\\s1',
  ])
})
