/*
 * Turns button presses and typed text into calls on the device model, and shows what the model
 * reports back. Keys and text go through model.input and folds through model.control, while
 * display choices such as the frame, the tilt or still images are written straight into the shared
 * store. Without a session nothing is rendered. With one, the controls on offer depend on the
 * access, the device and the state of the live picture.
 */
import {
  ArrowLeft,
  Box,
  Camera,
  CornerDownLeft,
  Delete,
  House,
  Keyboard,
  RefreshCw,
  ScanText,
  Send,
  Smartphone,
  SquareStack,
  X,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useStore } from 'zustand'
import { Button } from '../../../frame/controls/Button.tsx'
import { CopyValueButton } from '../../../frame/controls/CopyValueButton.tsx'
import { IconButton, type IconButtonProps } from '../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { type DeviceWorkspaceModel, offersControl } from './createDeviceWorkspace.ts'
import { DeviceFoldControls } from './DeviceFoldControls.tsx'
import type { LiveView } from './liveView.ts'

/**
 * The caller decides canInput, which gates keys and text. Whether the device can be folded is
 * worked out separately in the component.
 */
type Props = { model: DeviceWorkspaceModel; live: LiveView; visible: boolean; canInput: boolean }

/**
 * Subscribes to the whole store without a selector, so each change of the model's state renders
 * the controls again.
 */
export function DeviceControls({ model, live, visible, canInput }: Props) {
  const state = useStore(model.store)
  const { session, isBusy, inspection, isFramed, isTilted, hasLivePreview, usesSnapshots } = state
  const [hasKeyboard, setKeyboard] = useState(true)
  // The hooks stand above this return because React needs them to be called in the same order on
  // each render.
  if (!session) return null
  const { device, access } = session
  const isAndroid = device.platform === 'android'
  // Folding needs control of the session, a visible workspace and no request in progress.
  const canFold = visible && access === 'control' && !isBusy
  // A stream error counts only while the live view is active. With still images, a leftover error
  // status raises no alert.
  const hasNoPicture = live.isActive && state.streamStatus === 'error'
  // The live view's own error text comes first, whether or not the view is active. The general
  // sentence stands in for a failed stream without such a text. If neither applies, this is false
  // and no alert is rendered.
  const failure = live.error ?? (hasNoPicture && t("The live view isn't available at the moment."))
  // Holds the stream's own button function, or a falsy value unless the live view is active, has
  // its state and is streaming. The button for recent apps calls it directly instead of going
  // through model.input, so that button is missing while still images are shown.
  const pressButton = live.isActive && live.state && state.streamStatus === 'streaming' && state.pressButton

  // Builds the button for one key: 'back', for example, sends { kind: 'key', key: 'back' }. If the
  // device takes no input, the button is disabled rather than removed, so the row keeps its
  // layout.
  const key = (name: 'home' | 'back' | 'enter' | 'backspace', label: string, icon: ReactNode) => (
    <Tool label={label} isDisabled={!canInput} onPress={() => void model.input({ kind: 'key', key: name })}>
      {icon}
    </Tool>
  )
  return (
    <div className="mx-auto flex w-full max-w-xl shrink-0 flex-col gap-2 p-2">
      {failure && (
        <div role="alert" className="flex flex-wrap items-center gap-2 rounded-lg border border-danger p-2">
          <p className="min-w-40 flex-1">{failure}</p>
          <Button size="sm" variant="secondary" isDisabled={isBusy} onPress={live.retry}>
            {t('Try again')}
          </Button>
          <Button
            size="sm"
            variant="secondary"
            isDisabled={isBusy}
            onPress={() => model.store.setState({ usesSnapshots: true })}
          >
            {t('Switch to still images')}
          </Button>
        </div>
      )}
      {offersControl(device, 'fold') ? (
        <DeviceFoldControls
          model={model}
          canFold={canFold}
          onFold={(angle) => void model.control({ type: 'fold', angle }, live.isActive)}
        />
      ) : (
        device.foldable && <p className="text-xs text-muted">{t("This device can't be folded from here.")}</p>
      )}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <Tools label={t('Go to')}>
          {key('home', t(msg('Home', 'key of a phone')), <House aria-hidden />)}
          {isAndroid && key('back', t('Back'), <ArrowLeft aria-hidden />)}
          {isAndroid && canInput && pressButton && (
            <Tool label={t('Recent apps')} onPress={() => pressButton('recents')}>
              <SquareStack aria-hidden />
            </Tool>
          )}
        </Tools>
        <Tools label={t('Type')}>
          {key('enter', t('Enter'), <CornerDownLeft aria-hidden />)}
          {key('backspace', t('Backspace'), <Delete aria-hidden />)}
          {access === 'control' && (
            <Tool
              label={hasKeyboard ? t('Hide the text field') : t('Show the text field')}
              isActive={hasKeyboard}
              onPress={() => setKeyboard(!hasKeyboard)}
            >
              <Keyboard aria-hidden />
            </Tool>
          )}
        </Tools>
        <Tools label={t('Screen')}>
          <Tool label={t('Save a screenshot')} isDisabled={isBusy} onPress={() => void model.screenshot()}>
            <Camera aria-hidden />
          </Tool>
          <Tool
            label={t('Read the screen as text')}
            isActive={inspection !== undefined}
            isDisabled={isBusy || !device.accessibility}
            onPress={() => void model.inspect()}
          >
            <ScanText aria-hidden />
          </Tool>
          {hasLivePreview && !usesSnapshots && (
            <Tool label={t('Reconnect')} isDisabled={isBusy} onPress={live.retry}>
              <RefreshCw aria-hidden />
            </Tool>
          )}
          <Tool
            label={isFramed ? t('Hide the frame') : t('Show the frame')}
            isActive={isFramed}
            onPress={() => model.store.setState({ isFramed: !isFramed })}
          >
            <Smartphone aria-hidden />
          </Tool>
          <Tool
            label={t('Rotate in 3D')}
            isActive={isTilted}
            onPress={() => model.store.setState({ isTilted: !isTilted })}
          >
            <Box aria-hidden />
          </Tool>
        </Tools>
      </div>
      {access === 'control' && hasKeyboard && <TextEntry model={model} canInput={canInput} isBusy={isBusy} />}
      {inspection !== undefined && (
        <Inspection text={inspection} onClose={() => model.store.setState({ inspection: undefined })} />
      )}
    </div>
  )
}

/**
 * The label isn't visible. It names the group for screen readers.
 */
const Tools = ({ label, children }: { label: string; children: ReactNode }) => (
  <div role="group" aria-label={label} className="flex items-center gap-1">
    {children}
  </div>
)

/**
 * The given props are spread last, so a caller can override the size and the placement of the
 * tooltip.
 */
const Tool = (props: IconButtonProps) => <IconButton size="sm" tooltipPlacement="top" {...props} />

/**
 * Keeps the text in its own state until it's sent. Hiding the text field unmounts this component,
 * which discards an unsent text.
 */
function TextEntry({ model, canInput, isBusy }: Pick<Props, 'model' | 'canInput'> & { isBusy: boolean }) {
  const [text, setText] = useState('')
  // Relies on the model to record a failed input as error in its store. The store is read again
  // after the wait, because the values from this render are older than the request. After sending
  // "hello" without an error the field is emptied, and with an error "hello" stays there for
  // another attempt.
  const send = async () => {
    await model.input({ kind: 'text', text })
    // Keep the text if it couldn't be sent.
    if (!model.store.getState().error) setText('')
  }
  return (
    <form
      className="flex gap-1"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a new page.
        event.preventDefault()
        // Repeats the condition of the send button. Only an empty text is held back: a single
        // space counts as text and is sent.
        if (text && canInput) void send()
      }}
    >
      <input
        aria-label={t('Text to type on the device')}
        placeholder={t('Text to type on the device')}
        value={text}
        disabled={!canInput}
        className="h-7 min-w-0 flex-1 rounded-md border border-border bg-transparent px-2 outline-focus focus-visible:outline-2 disabled:opacity-45"
        onChange={(event) => setText(event.currentTarget.value)}
      />
      <IconButton
        type="submit"
        size="sm"
        label={t('Send')}
        className="quorvane-composer-send"
        isDisabled={!canInput || !text}
      >
        {isBusy && text ? <PixelLoader size="xs" /> : <Send aria-hidden />}
      </IconButton>
    </form>
  )
}

/**
 * The caller compares the text with undefined, so an empty result still opens this section.
 * Closing it sets the inspection back to undefined, which also ends the active look of the button
 * that reads the screen.
 */
function Inspection({ text, onClose }: { text: string; onClose: () => void }) {
  return (
    <section className="flex max-h-60 flex-col rounded-lg border border-border">
      <header className="flex items-center gap-1 ps-3 pe-1">
        <h3 className="flex-1 text-xs font-medium">{t('Text on the screen')}</h3>
        <CopyValueButton
          value={text}
          label={t('Text on the screen')}
          copyLabel={t('Copy')}
          failureMessage={t("The text couldn't be copied.")}
        />
        <IconButton size="sm" label={t('Close')} onPress={onClose}>
          <X aria-hidden />
        </IconButton>
      </header>
      <pre className="overflow-auto px-3 pb-3 font-mono text-xs whitespace-pre-wrap">{text}</pre>
    </section>
  )
}
