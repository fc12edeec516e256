/*
 * Turns the diagnostics of a plugin into text for the user. The code selects a translated summary,
 * and for a few codes the host's own message is added below it. Codes without a summary show the
 * host's message alone, so a newer host can report problems that this client has no text for.
 */
import type { PluginEntry } from '../../contracts/records/extensions/plugin.ts'
import { t } from '../../frame/text/t.ts'

/**
 * Taken from the plugin's record, so it follows the contract's definition of a diagnostic.
 */
type PluginIssue = PluginEntry['diagnostics'][number]

/** The issues for which the host's message contains details, such as the name of an invalid field. */
const WITH_DETAILS = [
  'manifest-unreadable',
  'manifest-invalid',
  'extension-invalid',
  'mcp-unreadable',
  'mcp-entry-invalid',
]

/** Describes a problem with a plugin. For an error in a file, the second line contains the details. */
export function describePluginIssue(issue: PluginIssue): string {
  const summary = summarize(issue)
  // A message of only spaces becomes empty and adds no second line.
  const details = WITH_DETAILS.includes(issue.code) ? issue.message.trim() : ''
  // With the code 'manifest-invalid' and the message ' name is empty ', the result is the summary,
  // a line break and 'name is empty'. A message equal to the summary isn't repeated.
  return details && details !== summary ? `${summary}\n${details}` : summary
}

/** Returns the host's own message if this client doesn't know the code. */
function summarize({ code, target, message }: PluginIssue): string {
  switch (code) {
    // The sentence has no variant without a target, so a missing one leaves the place after the
    // colon empty.
    case 'package-capability-unsupported':
      return t("The package needs something that isn't supported: {target}", { target: target ?? '' })
    case 'root-unresolvable':
      return t("The plugin folder can't be found.")
    case 'manifest-missing':
      return t('The plugin has no manifest.')
    // Both codes share a summary, but only 'manifest-unreadable' is listed in WITH_DETAILS and
    // gets a second line.
    case 'manifest-unreadable':
    case 'manifest-not-object':
      return t("The manifest can't be read.")
    case 'manifest-invalid':
      return t('The manifest has an error.')
    case 'manifest-schema-unsupported':
      return t("The manifest's format isn't supported.")
    case 'manifest-unknown-field':
      return t("The manifest has a field that isn't allowed.")
    case 'manifest-extensions-not-object':
    case 'extension-invalid':
      return t("The manifest's section for Quorvane has an error.")
    case 'extension-unknown-skill':
      return t("The manifest lists a skill that the plugin doesn't have.")
    case 'path-escapes-root':
      // The target is optional. A missing or empty one selects the general sentence, here and in
      // the cases for MCP servers below.
      return target
        ? t('{target} points outside the plugin folder.', { target })
        : t('A path points outside the plugin folder.')
    case 'skills-location-wrong-kind':
    case 'skills-unreadable':
      return t("The skills folder can't be read.")
    case 'mcp-location-wrong-kind':
    case 'mcp-unreadable':
    case 'mcp-document-not-object':
      return t("The list of MCP servers can't be read.")
    case 'mcp-schema-unsupported':
    case 'mcp-schema-version-mismatch':
      return t("The format of the list of MCP servers isn't supported.")
    // Only 'mcp-entry-invalid' also shows the host's message; the other code stops at the summary.
    case 'mcp-servers-not-object':
    case 'mcp-entry-invalid':
      return target
        ? t("The MCP server “{target}” isn't valid.", { target })
        : t("An MCP server isn't valid.")
    case 'mcp-entry-unresolvable':
      return target
        ? t("The MCP server “{target}” can't be found.", { target })
        : t("An MCP server can't be found.")
    case 'mcp-entry-host-only':
      return target
        ? t('The MCP server “{target}” works only on its own machine.', { target })
        : t('An MCP server works only on its own machine.')
    case 'mcp-name-unusable':
      return target
        ? t("“{target}” can't be the name of an MCP server.", { target })
        : t("An MCP server has a name that can't be used.")
    case 'plugin-data-unavailable':
      return t("The plugin's data isn't available.")
    // These codes aren't in WITH_DETAILS, so the message appears once.
    default:
      return message
  }
}
