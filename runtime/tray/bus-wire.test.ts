import { expect, test } from 'vitest'
import { CALL, decode, decodeMessage, encode, encodeMessage, variant } from './bus-wire'

/** A call as GLib's "gdbus call" wrote it. */
const CALL_BY_GLIB = Buffer.from(
  '6c01000150000000030000004b00000001016f00020000002f780000000000000201730003000000612e6200000000000601730003000000' +
    '612e620000000000080167000961286973767529627800000301730002000000476f0000000000003800000000000000feffffff07000000' +
    '636c69636b65640005617b73767d0000120000000000000002000000c3a90002617900000200000001020000050000000100000000000000' +
    'f7ffffffffffffff',
  'hex',
)

/** The same from a machine that writes numbers the other way round. */
const CALL_IN_OTHER_ORDER = Buffer.from(
  '4201000100000050000000030000004b01016f00000000022f780000000000000201730000000003612e6200000000000601730000000003' +
    '612e620000000000080167000961286973767529627800000301730000000002476f0000000000000000003800000000fffffffe00000007' +
    '636c69636b65640005617b73767d0000000000120000000000000002c3a90002617900000000000201020000000000050000000100000000' +
    'fffffffffffffff7',
  'hex',
)

test('reads and writes messages as other programs on the bus do', () => {
  const body = [[[-2, 'clicked', variant('a{sv}', { é: variant('ay', Buffer.of(1, 2)) }), 5]], true, -9n]
  const message = {
    kind: CALL,
    flags: 0,
    serial: 3,
    path: '/x',
    interface: 'a.b',
    member: 'Go',
    destination: 'a.b',
    signature: 'a(isvu)bx',
    body,
  }
  for (let length = 0; length < CALL_BY_GLIB.length; length++) {
    expect(decodeMessage(CALL_BY_GLIB.subarray(0, length))).toBeNull()
  }
  const two = Buffer.concat([CALL_BY_GLIB, CALL_BY_GLIB])
  expect(decodeMessage(two)).toEqual({ message, rest: CALL_BY_GLIB })
  expect(decodeMessage(CALL_IN_OTHER_ORDER)!.message).toEqual(message)
  expect(encode(message.signature, body).toString('hex')).toBe(CALL_BY_GLIB.subarray(-0x50).toString('hex'))
  expect(decodeMessage(encodeMessage(message))!.message).toEqual(message)
  expect(decode('s', encode('s', ['pl\0ant']))).toEqual(['plant'])
})
