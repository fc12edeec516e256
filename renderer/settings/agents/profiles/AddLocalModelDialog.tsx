/*
 * Renders a modal that yields one result, the name of a local model, in one of two ways. On the
 * Ollama tab, the name is the tag of a pull that has ended in success. On the Hugging Face and
 * file tabs, it is what the user types as the model name, and the other inputs there never leave
 * the dialog. An active pull locks the modal and the other tabs. Confirming passes the name to the
 * caller and then closes the dialog.
 */
import { CircleHelp } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { type SegmentedTab, SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { MODEL_NAME_LIMIT } from '../ollama/ollamaRules.ts'
import { useOllamaPull } from '../ollama/useOllamaPull.ts'
import { FIELD_PAIR_CLASS, Hint, MONO_FIELD_CLASS, ValueLines } from '../shared/panelParts.tsx'
import { OllamaPullPanel } from './OllamaPullPanel.tsx'

type Props = {
  /**
   * Needed only for the Ollama pull. The other tabs make no call through it.
   */
  settingsHost: AgentHostAdapter
  /**
   * Adds the Ollama tab and makes it the first choice. Without it, the dialog starts on Hugging
   * Face.
   */
  ollamaDownload: boolean
  serverLabel: string
  /** Whether the model server runs on the device that shows this window. */
  sameAsWorkspaceHost: boolean
  /**
   * Gets a name that isn't empty and has at most `MODEL_NAME_LIMIT` characters. Not called on
   * cancelling.
   */
  onUseModel: (name: string) => void
  /**
   * Called on cancelling, but also right after `onUseModel`, so the caller must not take it as a
   * refusal.
   */
  onClose: () => void
}

/**
 * Decides where the result comes from: 'ollama' takes it from the finished pull, the other two
 * from the name field.
 */
type Source = 'ollama' | 'huggingface' | 'file'

/** Helps the user to find or download a local model, and returns its name. */
export function AddLocalModelDialog({
  settingsHost,
  ollamaDownload,
  serverLabel,
  sameAsWorkspaceHost,
  onUseModel,
  onClose,
}: Props) {
  const download = useOllamaPull(settingsHost)
  // The initial value is read on mount only. It must name a tab that exists, and the Ollama tab
  // depends on `ollamaDownload`.
  const [source, setSource] = useState<Source>(ollamaDownload ? 'ollama' : 'huggingface')
  // The switch for this is shown only for a server on another machine. On the same machine it
  // stays 'computer', which shows the file picker.
  const [place, setPlace] = useState<'computer' | 'server'>('computer')
  // Kept here and not in the fields, so the text survives a change of tab.
  const [texts, setTexts] = useState({
    repository: '',
    revision: 'main',
    file: '',
    path: '',
    picked: '',
    name: '',
  })
  // Returns the `value` and `onChange` props for one field. A change replaces the whole object,
  // and the spread keeps the other fields: typing in `file` leaves `revision` at 'main'.
  const bound = (key: keyof typeof texts) => ({
    value: texts[key],
    onChange: (text: string) => setTexts({ ...texts, [key]: text }),
  })
  // A pull that is being cancelled still counts as active, so the dialog stays locked until the
  // cancellation has ended.
  const isPulling = download.running || download.cancelling
  // Empty until the pull has succeeded, so a failed or unfinished pull can't be confirmed.
  const pulled = download.run?.phase === 'success' ? download.run.tag : ''
  // A typed ' my-model ' becomes 'my-model', and a name of only spaces becomes '', which disables
  // the confirm button. On the Ollama tab, a name typed on another tab has no effect.
  const chosen = source === 'ollama' ? pulled : texts.name.trim()
  const isTooLong = chosen.length > MODEL_NAME_LIMIT

  // Disabling the other tabs during a pull keeps the panel that shows its state on the screen.
  const tabs: SegmentedTab<Source>[] = [
    ...(ollamaDownload ? [{ id: 'ollama' as const, label: 'Ollama' }] : []),
    { id: 'huggingface', label: 'Hugging Face', disabled: isPulling },
    { id: 'file', label: t('File'), disabled: isPulling },
  ]
  const loadingHelp = sameAsWorkspaceHost
    ? t(
        "Load the model on this computer's model server yourself, then enter its name there. Quorvane doesn't download or copy it.",
      )
    : t(
        "The server runs on another machine. Load the model there yourself, then enter its name on that server. Quorvane doesn't download or copy it.",
      )

  return (
    <Modal
      isOpen
      onOpenChange={onClose}
      isLocked={isPulling}
      title={t('Add a local model')}
      footer={
        <>
          <Button variant="ghost" isDisabled={isPulling} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            isDisabled={isPulling || !chosen || isTooLong}
            onPress={() => {
              // The button is disabled for an empty or too long name, so no check is needed here.
              onUseModel(chosen)
              onClose()
            }}
          >
            {t('Use model')}
          </Button>
        </>
      }
    >
      <div className="space-y-4">
        {source !== 'ollama' && <ValueLines lines={[[t('Model server'), serverLabel]]} />}
        <div className="space-y-1">
          <WithHelp
            name={t('About sources')}
            help={
              source === 'ollama'
                ? t('Ollama downloads the model from its library to the machine that runs the agent.')
                : loadingHelp
            }
          >
            <span className="label self-center">{t('Source')}</span>
          </WithHelp>
          <SegmentedTabs
            ariaLabel={t('Source')}
            className="w-full"
            equalWidth
            shape="rounded"
            tabs={tabs}
            active={source}
            onChange={setSource}
          />
        </div>
        {source === 'ollama' && <OllamaPullPanel download={download} destinationLabel={serverLabel} />}
        {source === 'huggingface' && (
          <>
            <div className={FIELD_PAIR_CLASS}>
              <TextField label={t('Repository')} placeholder="org/model" {...bound('repository')} />
              <TextField label={t('Revision')} placeholder="main" {...bound('revision')} />
            </div>
            <TextField label={t('File')} placeholder="model-Q4_K_M.gguf" {...bound('file')} />
          </>
        )}
        {source === 'file' && !sameAsWorkspaceHost && (
          <SegmentedTabs
            ariaLabel={t('File location')}
            shape="rounded"
            tabs={[
              { id: 'computer', label: t('On this computer') },
              { id: 'server', label: t('On the server') },
            ]}
            active={place}
            onChange={setPlace}
          />
        )}
        {source === 'file' &&
          (place === 'computer' ? (
            <LocalModelFileField {...bound('picked')} />
          ) : (
            <TextField
              label={t('Path on the server')}
              className={MONO_FIELD_CLASS}
              placeholder="/srv/models/org-model"
              {...bound('path')}
            />
          ))}
        {source !== 'ollama' && (
          <div className="space-y-1">
            <WithHelp
              name={t('About the model name')}
              help={t("The model's name on the server. The agent uses it to request the model.")}
            >
              <TextField
                label={t('Model name')}
                className={MONO_FIELD_CLASS}
                maxLength={MODEL_NAME_LIMIT}
                {...bound('name')}
              />
            </WithHelp>
            <FormError
              text={
                isTooLong
                  ? t('A name can have up to {count} characters.', { count: MODEL_NAME_LIMIT })
                  : undefined
              }
            />
            <Hint>{t('Only this name is used. Load the model on the server yourself.')}</Hint>
          </div>
        )}
      </div>
    </Modal>
  )
}

/**
 * Puts the help button in one row with the children, and the text below that row. The text is a
 * prop, so help that is open above the source tabs changes with the chosen source.
 */
function WithHelp({ name, help, children }: { name: string; help: string; children: ReactNode }) {
  const [isShown, setShown] = useState(false)
  return (
    <>
      <div className="flex items-end gap-1">
        {children}
        <IconButton label={name} aria-expanded={isShown} onPress={() => setShown(!isShown)}>
          <CircleHelp />
        </IconButton>
      </div>
      {isShown && <Hint>{help}</Hint>}
    </>
  )
}

/**
 * Reports only the name of the chosen file and doesn't read its content. The native input is
 * hidden, so the visible button opens the picker by clicking the input through the ref. An empty
 * selection gives '', which is shown as 'No file chosen'.
 */
function LocalModelFileField({ value, onChange }: { value: string; onChange: (name: string) => void }) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <div className="flex flex-col gap-1">
      <span className="label">{t('Model file')}</span>
      <input
        ref={input}
        type="file"
        hidden
        aria-label={t('Model file')}
        onChange={({ target }) => onChange(target.files?.[0]?.name ?? '')}
      />
      <div className="flex items-center gap-2">
        <Button variant="secondary" onPress={() => input.current?.click()}>
          {t('Choose a file')}
        </Button>
        <span className="truncate text-xs text-muted">{value || t('No file chosen')}</span>
      </div>
    </div>
  )
}
