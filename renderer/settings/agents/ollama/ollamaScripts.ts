/*
 * Builds the shell text that makes Ollama's HTTP API download a model or create an alias, for
 * POSIX shells and for PowerShell. Both builders validate their input first, then quote the JSON
 * request bodies for the target shell, and then join the steps into one line. While running, a
 * script reports through printed markers and its exit status: a BEGIN marker comes before the
 * useful output, and the alias script ends with either CTX_SUCCESS or a marker that names the
 * failure.
 */
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { t } from '../../../frame/text/t.ts'
import { quotePosixArgument } from '../../../terminal/shell/scriptLines.ts'
import {
  LOCAL_CONTEXT_LENGTH_MAX,
  LOCAL_CONTEXT_LENGTH_MIN,
  OLLAMA_ADDRESS,
  isLocalContextLength,
  isOllamaModelName,
} from './ollamaRules.ts'

/* Each script is a single line, because it is typed into a shell on the machine that runs Ollama. */

export const OLLAMA_MARKER_PREFIX = 'QUORVANE_OLLAMA_'

export type ContextAlias = { baseModel: string; alias: string; contextLength: number }

/**
 * Only 'windows' selects PowerShell; every other kind gets the POSIX script.
 */
type Shell = ProjectLocation['kind']

/**
 * `-q` skips the user's curl configuration and works only as the first option. `--noproxy '*'`
 * keeps requests to Ollama away from a configured proxy, and `-sS` hides the progress meter but
 * still prints errors.
 */
const CURL = `curl -q --noproxy '*' -sS -H 'Content-Type: application/json'`

/**
 * Returns a script that creates an alias, which is a copy of an Ollama model with another context length. If
 * the alias exists, the script reuses it, or fails if its context length is different. Throws if a value
 * isn't safe to type into a shell.
 */
export function buildOllamaContextAliasScript(request: ContextAlias, shell: Shell): string {
  const { baseModel, alias, contextLength } = request
  if (!isOllamaModelName(baseModel) || !isOllamaModelName(alias))
    throw new Error(t("That isn't the name of an Ollama model."))
  if (!isLocalContextLength(contextLength)) throw new Error(contextLengthBounds())
  const quote = shell === 'windows' ? quotePowerShell : quotePosixArgument
  const body = (value: object) => quote(JSON.stringify(value))
  // `stream: false` makes Ollama answer the creation with a single final object, so its status can
  // be checked directly. For `coder:7b` and 8192, the alias body asks for a copy from `coder:7b`
  // with `num_ctx` set to 8192.
  const bodies = {
    source: body({ model: baseModel }),
    alias: body({ model: alias }),
    create: body({ model: alias, from: baseModel, parameters: { num_ctx: contextLength }, stream: false }),
  }
  return (shell === 'windows' ? powerShellAlias : posixAlias)(bodies, contextLength).join('; ')
}

export function contextLengthBounds(): string {
  return t('Enter a whole number from {min, number} to {max, number}.', {
    min: LOCAL_CONTEXT_LENGTH_MIN,
    max: LOCAL_CONTEXT_LENGTH_MAX,
  })
}

/**
 * Returns a script that downloads a model and prints Ollama's progress reports. Ollama responds with status
 * 200 before the download starts, so only its last report says whether the download has succeeded.
 */
export function buildOllamaPullScript(tag: string, shell: Shell): string {
  if (!isOllamaModelName(tag)) throw new Error(t('Invalid Ollama model tag.'))
  const body = JSON.stringify({ model: tag })
  const address = `${OLLAMA_ADDRESS}/api/pull`
  if (shell !== 'windows') {
    // The second condition handles a last line without a line break, for which `read` fails
    // although it has filled `line`.
    const follow = `while read -r line || [ -n "$line" ]; do printf '%s\\n' "$line"; last=$line; done`
    // This decides the exit status of the whole pipeline. If curl fails, no success report arrives
    // last, so the script fails too. The braces in the command below keep `last` in the same
    // process as the loop that sets it.
    const ending = `case $last in *'"status":"success"'*) ;; *) exit 1;; esac`
    return `${posixMarker('PULL_BEGIN')}; ${CURL} -N -d ${quotePosixArgument(body)} ${address} | { last=; ${follow}; ${ending}; }`
  }
  // 'Stop' turns errors of cmdlets into failures of the script. The writer must be closed before
  // the response is requested, because that completes the request body. `$last` starts as an empty
  // string, so `Contains` also works if no line arrives.
  return [
    "$ErrorActionPreference = 'Stop'",
    powerShellMarker('PULL_BEGIN'),
    `$request = [Net.WebRequest]::Create('${address}')`,
    "$request.Method = 'POST'; $request.Proxy = $null; $request.AllowAutoRedirect = $false",
    `$writer = [IO.StreamWriter]::new($request.GetRequestStream()); $writer.Write(${quotePowerShell(body)}); $writer.Close()`,
    "$reader = [IO.StreamReader]::new($request.GetResponse().GetResponseStream()); $last = ''",
    'while ($null -ne ($line = $reader.ReadLine())) { Write-Host $line; $last = $line }',
    `if (-not $last.Contains('"status":"success"')) { throw 'Ollama pull failed.' }`,
  ].join('; ')
}

/**
 * The JSON bodies, already quoted for the target shell, so they are inserted into the scripts
 * without further quotes.
 */
type Bodies = Record<'source' | 'alias' | 'create', string>

function posixAlias({ source, alias, create }: Bodies, length: number): string[] {
  const fail = (marker: string) => `fail ${marker}`
  // Matches the raw JSON, where line breaks and tabs are still written as `\n` and `\t`. The
  // length must be followed by an escaped line break or the closing quote, so 8192 doesn't match
  // `num_ctx 81920`.
  const sized = quotePosixArgument(`("parameters":"|\\\\n)num_ctx( |\\\\t)+${length}(\\\\n|")`)
  // `ask` takes a timeout in seconds, an API path, a body and then extra curl options. `status`
  // prints the HTTP status, which curl gives as 000 if it got no response. The source is checked
  // before the alias: it must exist, be local and support completion. Then an alias that answers
  // 200 must have the wanted length, 404 leads to its creation, and any other status counts as
  // unreachable.
  return [
    `fail() { ${posixMarker('CTX_$1')}; exit 1; }`,
    `ask() { ${CURL} -m "$1" -d "$3" "\${@:4}" "${OLLAMA_ADDRESS}/api/$2"; }`,
    `status() { ask 20 show "$1" -o /dev/null -w '%{http_code}' || true; }`,
    posixMarker('CTX_BEGIN'),
    `case $(status ${source}) in 200) ;; 000|'') ${fail('UNREACHABLE')};; *) ${fail('SOURCE_MISSING')};; esac`,
    `shown=$(ask 20 show ${source} -f) || ${fail('SOURCE_MISSING')}`,
    `if grep -Eq '"remote_(host|model)":"[^"]' <<<"$shown"; then ${fail('SOURCE_UNSUPPORTED')}; fi`,
    `grep -Eq '"capabilities":[[][^]]*"completion"' <<<"$shown" || ${fail('SOURCE_UNSUPPORTED')}`,
    `case $(status ${alias}) in 200) grep -Eq ${sized} <<<"$(ask 20 show ${alias} -f)" || ${fail('ALIAS_COLLISION')};; ` +
      `404) grep -q '"status":"success"' <<<"$(ask 120 create ${create} -f)" || ${fail('CREATE_FAILED')};; ` +
      `*) ${fail('UNREACHABLE')};; esac`,
    posixMarker('CTX_SUCCESS'),
  ]
}

function powerShellAlias({ source, alias, create }: Bodies, length: number): string[] {
  // The marker is printed before the throw, since nothing after the throw would run.
  const fail = (marker: string, error: string) => `{ ${powerShellMarker(`CTX_${marker}`)}; throw '${error}' }`
  const ask = (path: string, seconds: number, body: string) =>
    `Invoke-RestMethod -Method Post -Uri '${OLLAMA_ADDRESS}/api/${path}' -ContentType 'application/json' -Body ${body} -TimeoutSec ${seconds} -MaximumRedirection 0`
  // Sets `$shown` and `$status` for the checks that follow, so each check must come before the
  // next `show`. Failures other than 404, including no response at all, become 0.
  const show = (body: string) =>
    `try { $shown = ${ask('show', 20, body)}; $status = 200 } catch { $status = if ([int]$_.Exception.Response.StatusCode -eq 404) { 404 } else { 0 } }`
  const unreachable = fail('UNREACHABLE', 'Ollama is unreachable.')
  // Follows the same order as the POSIX script, but reads decoded objects. The parameters
  // therefore contain real line breaks, and `(?m)` lets the pattern match one whole line: `num_ctx
  // 8192` passes and `num_ctx 81920` is a collision.
  return [
    "$ErrorActionPreference = 'Stop'",
    powerShellMarker('CTX_BEGIN'),
    show(source),
    `if ($status -eq 404) ${fail('SOURCE_MISSING', 'Ollama source is missing.')}`,
    `if ($status -ne 200) ${unreachable}`,
    `if ($shown.remote_host -or $shown.remote_model) ${fail('SOURCE_UNSUPPORTED', 'Ollama source is remote.')}`,
    `if ($shown.capabilities -notcontains 'completion') ${fail('SOURCE_UNSUPPORTED', 'Ollama source cannot complete.')}`,
    show(alias),
    `if ($status -eq 0) ${unreachable}`,
    `if ($status -eq 200 -and "$($shown.parameters)" -notmatch '(?m)^num_ctx\\s+${length}\\r?$') ${fail('ALIAS_COLLISION', 'Ollama context alias collision.')}`,
    `if ($status -eq 404) { try { $made = ${ask('create', 120, create)} } catch { $made = $null }; if ($made.status -ne 'success') ${fail('CREATE_FAILED', 'Ollama context creation failed.')} }`,
    powerShellMarker('CTX_SUCCESS'),
  ]
}

/*
 * Markers are split in two, because the terminal echoes the typed command, which must not be mistaken for
 * output.
 */
const posixMarker = (name: string) => `echo ${OLLAMA_MARKER_PREFIX}"${name}"`
/**
 * The echoed command shows two quoted pieces, while the output shows them joined, such as
 * QUORVANE_OLLAMA_PULL_BEGIN.
 */
const powerShellMarker = (name: string) => `Write-Host ('${OLLAMA_MARKER_PREFIX}' + '${name}')`

/**
 * Within single quotes PowerShell expands nothing, and a quote is written twice: `a'b` becomes
 * `'a''b'`.
 */
const quotePowerShell = (text: string) => `'${text.replaceAll("'", "''")}'`
