/*
 * Gives an agent four tools for the Android devices of this machine, and turns its calls into
 * calls of AgentDevices. Looking and changing are split over two tools, each of which picks a step
 * by name from its own table. The chosen step's schema checks the input before its function runs,
 * so wrong input never reaches a device. A step that returns no content is answered with "Done.",
 * and an error is thrown for an unknown step, wrong input or absent devices.
 */
import type { ContentBlock } from '@modelcontextprotocol/server'
import * as z from 'zod'
import {
  type DeviceActionRequest,
  DeviceControlSchema,
} from '../../renderer/contracts/records/hosts/device.ts'
import { type AgentTool, textBlock } from '../agentTools/agentTool.ts'
import { quoteUntrusted } from '../agentTools/quoteUntrusted.ts'
import type { AgentDevices } from './agentDevices.ts'

/**
 * Steps with different inputs share one table, so run takes its input as never, and the caller has
 * to cast. This is sound as long as the value comes from the input schema of the same step.
 */
type Step = {
  about: string
  input: z.ZodObject
  run(devices: AgentDevices, input: never, gone: AbortSignal): Promise<ContentBlock[] | void>
}

/**
 * It is optional so that an agent can leave it out after device_open. That step declares its own
 * required name instead.
 */
const device = z.string().optional().describe('Its name. Else the device that was opened last.')
/**
 * Both ends count, so 0 and 1 are valid, while 2 is refused by the schema.
 */
const share = z.number().min(0).max(1)
const POINTS = 'Points are shares of the width and the height, as device_text tells them.'

/**
 * Ties the type of run's input to the shape, which Step itself can't express. The strict object
 * refuses misspelled fields instead of dropping them.
 */
const define = <Shape extends z.ZodRawShape>(
  about: string,
  shape: Shape,
  run: (
    devices: AgentDevices,
    input: z.infer<z.ZodObject<Shape>>,
    gone: AbortSignal,
  ) => Promise<ContentBlock[] | void>,
): Step => ({ about, input: z.strictObject(shape), run })

/**
 * Defines an operation that changes something on a device. The agent must be allowed to control that device.
 */
const acting = <Shape extends z.ZodRawShape>(
  about: string,
  shape: Shape,
  toAction: (input: z.infer<z.ZodObject<Shape>>) => DeviceActionRequest,
): Step =>
  define(about, { ...shape, device }, async (devices, input) => {
    // TypeScript can't work out the type of a generic shape that is spread together with device,
    // so the cast restores it.
    const own = input as z.infer<z.ZodObject<Shape>> & { device?: string }
    // Settings that were read are returned as JSON. Without any, undefined leads to the answer
    // "Done." in stepTool.
    const { controls = {} } = await devices.act(own.device, toAction(own))
    return Object.keys(controls).length > 0 ? [textBlock(JSON.stringify(controls))] : undefined
  })

const READING: Readonly<Record<string, Step>> = {
  device_text: define(
    'What is on the screen, as text, with where each thing is. Use it before device_picture.',
    { device },
    async (devices, input, gone) => [
      textBlock(quoteUntrusted((await devices.outline(input.device, gone)) || 'Nothing', 'device')),
    ],
  ),
  device_picture: define('A picture of the screen.', { device }, async (devices, input, gone) => {
    const { mimeType, base64 } = await devices.picture(input.device, gone)
    return [{ type: 'image', mimeType, data: base64 }]
  }),
}

const CHANGING: Readonly<Record<string, Step>> = {
  device_open: define(
    'Opens a device for you, before the eyes of the user.',
    { device: z.string() },
    async (devices, input) => {
      await devices.open(input.device)
    },
  ),
  device_tap: acting(`Taps the screen. ${POINTS}`, { x: share, y: share }, ({ x, y }) => ({
    kind: 'tap',
    frameId: 'last',
    x,
    y,
  })),
  device_swipe: acting(
    `Draws a finger over the screen. ${POINTS}`,
    { x: share, y: share, to_x: share, to_y: share },
    ({ x, y, to_x: endX, to_y: endY }) => ({
      kind: 'swipe',
      frameId: 'last',
      x,
      y,
      endX,
      endY,
      durationMs: 300,
    }),
  ),
  device_type: acting(
    'Types into the field that has the focus.',
    { text: z.string().min(1) },
    ({ text }) => ({
      kind: 'text',
      text,
    }),
  ),
  device_key: acting(
    'Presses a key.',
    { key: z.enum(['home', 'back', 'enter', 'backspace']) },
    ({ key }) => ({ kind: 'key', key }),
  ),
  device_control: acting(
    'Starts an app, opens an address, or reads or changes the settings of the device.',
    { control: DeviceControlSchema },
    ({ control }) => ({ kind: 'control', version: 1, control }),
  ),
}

const describeSteps = (tool: string, steps: Readonly<Record<string, Step>>) =>
  Object.entries(steps)
    .map(([name, { about, input }]) => {
      // Asks for the schema of what the caller passes in, and keeps its properties. The list of
      // required fields isn't part of the text.
      const { properties } = z.toJSONSchema(input, { io: 'input' })
      return `${tool} ${name}: ${about}\n  ${JSON.stringify(properties)}`
    })
    .join('\n')

/**
 * The tools with which an agent uses devices. Two of them have several steps, such as tapping. To save
 * tokens, the steps are only described when an agent asks for that.
 */
export function deviceTools(
  _host: unknown,
  devices: AgentDevices | undefined,
  gone: AbortSignal,
): AgentTool[] {
  // Checked when a tool is called, not when the tools are made, so quorvane_discover also works
  // without devices.
  const own = () => {
    if (devices) return devices
    throw new Error('This conversation has not begun yet.')
  }
  const stepTool = (
    name: string,
    description: string,
    steps: Readonly<Record<string, Step>>,
    isReading: boolean,
  ): AgentTool => ({
    name,
    description,
    isReading,
    shape: { step: z.string(), input: z.looseObject({}).optional() },
    // The outer shape lets any fields through, because the right ones depend on the step. A
    // missing input counts as {}, which is enough for device_text.
    async call({ step: wanted, input = {} }: { step: string; input?: object }) {
      // Looks at own properties only, or else a name such as "toString" would find an inherited
      // function.
      const step = Object.hasOwn(steps, wanted) ? steps[wanted] : undefined
      if (!step) throw new Error(`There is no step "${wanted}". See quorvane_discover.`)
      const parsed = step.input.safeParse(input)
      if (!parsed.success) throw new Error(z.prettifyError(parsed.error))
      return (await step.run(own(), parsed.data as never, gone)) ?? [textBlock('Done.')]
    },
  })
  return [
    {
      name: 'quorvane_discover',
      description:
        'Lists the steps of quorvane_read and quorvane_run, with their inputs. They use Android devices.',
      isReading: true,
      shape: {},
      call: async () => [
        textBlock(
          [describeSteps('quorvane_read', READING), describeSteps('quorvane_run', CHANGING)].join('\n'),
        ),
      ],
    },
    stepTool('quorvane_read', 'Looks at a device, by a step of quorvane_discover.', READING, true),
    stepTool('quorvane_run', 'Does something on a device, by a step of quorvane_discover.', CHANGING, false),
    {
      name: 'list_devices',
      description: 'Lists the Android devices and emulators of this machine, and which are open to you.',
      isReading: true,
      shape: {},
      async call() {
        const all = await own().list()
        // The access is added only if there is one, as in "Pixel (emulator-5554): running, open to
        // you to control".
        const lines = all.map(
          ({ name, id, state, access }) =>
            `${name} (${id}): ${state}${access ? `, open to you to ${access}` : ''}`,
        )
        return [textBlock(lines.join('\n') || 'There is none.')]
      },
    },
  ]
}
