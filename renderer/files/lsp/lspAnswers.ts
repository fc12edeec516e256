import {
  type editor,
  type IMarkdownString,
  type IRange,
  languages,
  MarkerSeverity,
  Uri,
} from 'monaco-editor/editor'

/*
 * Converts a server's answers to the editor's format. The protocol counts lines and columns from 0, the
 * editor from 1.
 */

type Position = { line: number; character: number }
type Range = { start: Position; end: Position }
type Documentation = string | { value: string; language?: string }

type CompletionItem = {
  label: string | { label: string }
  kind?: number
  detail?: string
  documentation?: Documentation
  sortText?: string
  filterText?: string
  insertText?: string
  insertTextFormat?: number
  /**
   * A server may send separate ranges for inserting and replacing. Only the insert range is used
   * then.
   */
  textEdit?: { newText: string } & ({ range: Range } | { insert: Range })
}
export type CompletionAnswer = CompletionItem[] | { items?: CompletionItem[] }

/** The kinds of suggestions, in the order of the protocol's numbers, which start at 1. */
const KINDS =
  'Text Method Function Constructor Field Variable Class Interface Module Property Unit Value Enum Keyword Snippet Color File Reference Folder EnumMember Constant Struct Event Operator TypeParameter'.split(
    ' ',
  ) as (keyof typeof languages.CompletionItemKind)[]
/**
 * Such a text contains tab stops like $1, which the editor would insert literally without the
 * snippet rule.
 */
const SNIPPET_FORMAT = 2

export function toSuggestions(answer: CompletionAnswer, wordRange: IRange): languages.CompletionItem[] {
  return (Array.isArray(answer) ? answer : (answer.items ?? [])).map((item) => {
    const { label, textEdit, detail, sortText, filterText } = item
    // Example: kind 3 is at index 2, Function. A missing or unknown kind becomes Text. The text to
    // insert comes from the edit if there is one, then from insertText, then from the label.
    // Without an edit, it replaces the word at the cursor.
    return {
      label,
      detail,
      sortText,
      filterText,
      kind: languages.CompletionItemKind[KINDS[(item.kind ?? 1) - 1] ?? 'Text'],
      documentation: toDocumentation(item.documentation),
      insertText: textEdit?.newText ?? item.insertText ?? (typeof label === 'string' ? label : label.label),
      ...(item.insertTextFormat === SNIPPET_FORMAT && {
        insertTextRules: languages.CompletionItemInsertTextRule.InsertAsSnippet,
      }),
      range: textEdit ? toRange('range' in textEdit ? textEdit.range : textEdit.insert) : wordRange,
    }
  })
}

export type HoverAnswer = { contents?: Documentation | Documentation[]; range?: Range }

/**
 * Contents may be one text or several, so flat() turns both into a list. Without contents, there
 * is no hover.
 */
export function toHover({ contents, range }: HoverAnswer): languages.Hover | undefined {
  return contents
    ? { contents: [contents].flat().map(toMarkdown), range: range && toRange(range) }
    : undefined
}

type Place =
  | { uri: string; range: Range }
  | { targetUri: string; targetRange: Range; targetSelectionRange?: Range }
export type DefinitionAnswer = Place | Place[]

/**
 * Accepts plain locations and links, alone or in a list. For a link, the selection range is
 * preferred, because it usually covers just the name rather than the whole definition.
 */
export function toLocations(answer: DefinitionAnswer): languages.Location[] {
  return [answer]
    .flat()
    .map((place) =>
      'targetUri' in place
        ? { uri: Uri.parse(place.targetUri), range: toRange(place.targetSelectionRange ?? place.targetRange) }
        : { uri: Uri.parse(place.uri), range: toRange(place.range) },
    )
}

/**
 * A label may also be a pair of offsets into the signature's label. The editor knows both forms,
 * so it is passed on unchanged.
 */
type Parameter = { label: string | [number, number]; documentation?: Documentation }
export type SignatureAnswer = {
  signatures: { label: string; documentation?: Documentation; parameters?: Parameter[] }[]
  activeSignature?: number
  activeParameter?: number
}

export function toSignatureHelp(answer: SignatureAnswer): languages.SignatureHelpResult {
  const signatures = answer.signatures.map(({ label, documentation, parameters = [] }) => ({
    label,
    documentation: toDocumentation(documentation),
    parameters: parameters.map((parameter) => ({
      label: parameter.label,
      documentation: toDocumentation(parameter.documentation),
    })),
  }))
  const value = {
    signatures,
    activeSignature: answer.activeSignature ?? 0,
    activeParameter: answer.activeParameter ?? 0,
  }
  // The editor expects a result that it can dispose, but there is nothing to release here.
  return { value, dispose() {} }
}

export type Diagnostic = {
  range: Range
  message: string
  severity?: number
  source?: string
  code?: string | number
}

/**
 * In the order of the protocol's numbers, which start at 1, so severity 2 is at index 1, Warning.
 */
const SEVERITIES = [MarkerSeverity.Error, MarkerSeverity.Warning, MarkerSeverity.Info, MarkerSeverity.Hint]

/**
 * A missing severity becomes 0 and thus index -1, which finds nothing and falls back to Info. So
 * does an unknown number.
 */
export function toMarker({ range, message, severity = 0, source, code }: Diagnostic): editor.IMarkerData {
  return {
    ...toRange(range),
    message,
    source,
    code: code?.toString(),
    severity: SEVERITIES[severity - 1] ?? MarkerSeverity.Info,
  }
}

function toRange({ start, end }: Range): IRange {
  return {
    startLineNumber: start.line + 1,
    startColumn: start.character + 1,
    endLineNumber: end.line + 1,
    endColumn: end.character + 1,
  }
}

/**
 * A string stays a string, which the editor shows as plain text. Only the object form is treated
 * as Markdown.
 */
function toDocumentation(text: Documentation | undefined) {
  return typeof text === 'object' ? toMarkdown(text) : text
}

function toMarkdown(text: Documentation): IMarkdownString {
  if (typeof text === 'string') return { value: text }
  // A text with a language is code, so it is put in a fenced block to be highlighted.
  return { value: text.language ? ['```' + text.language, text.value, '```'].join('\n') : text.value }
}
