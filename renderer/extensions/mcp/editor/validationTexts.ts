import { type Message, msg, t } from '../../../frame/text/t.ts'
import type { McpServerValidationCode } from './serverForm.ts'

export const ENV_FORMAT = msg('One per line: NAME=value')
export const HEADER_FORMAT = msg('One per line: Name: value')

const TEXTS: Record<McpServerValidationCode, Message> = {
  'name-required': msg('Enter a name.'),
  'name-invalid': msg(
    'Use letters, digits, dots, hyphens and underscores, and begin with a letter or digit.',
  ),
  'name-reserved': msg('This name belongs to a built-in server.'),
  'name-duplicate': msg('Another server already has this name.'),
  'command-required': msg('Enter the command that starts the server.'),
  'env-invalid': ENV_FORMAT,
  'url-required': msg('Enter the address of the server.'),
  'url-invalid': msg('Enter an address that begins with http:// or https://, without a password.'),
  'headers-invalid': HEADER_FORMAT,
  'timeout-invalid': msg('Enter a whole number of milliseconds.'),
}

export const validationText = (code: McpServerValidationCode | undefined): string | undefined =>
  code && t(TEXTS[code])
