// The parameter sets that stand in an MP4's header (ISO/IEC 14496-15, AVCDecoderConfigurationRecord). Pictures name the set
// they were encoded with by its id, so parts of different encoders share a film when their ids differ.

interface H264Header {
  /** Version, profile, compatibility and level. */
  start: Uint8Array
  /** How many bytes tell the length of each unit in the stream. */
  lengthBytes: number
  sequenceSets: Uint8Array[]
  pictureSets: Uint8Array[]
  /** Colour sampling and bit depths, for the profiles that state them. */
  end: Uint8Array
}

const LEVEL = 3
const MOST_IDS = 32
/** Kinds of units in the stream. */
const SEQUENCE_SET = 7
const DELIMITER = 9

function readH264Header(record: Uint8Array): H264Header {
  const view = new DataView(record.buffer, record.byteOffset, record.byteLength)
  let at = 5
  const readSets = (count: number) => Array.from({ length: count }, () => {
    const length = view.getUint16(at)
    at += 2 + length
    return record.subarray(at - length, at)
  })
  const sequenceSets = readSets(view.getUint8(at++) & 31)
  const pictureSets = readSets(view.getUint8(at++))
  return { start: record.subarray(0, 4), lengthBytes: (record[4] & 3) + 1, sequenceSets, pictureSets, end: record.subarray(at) }
}

/** An unsigned number in Exp-Golomb code, the first one after `bytes`. */
function firstNumber(set: Uint8Array, bytes: number): number {
  const bit = (index: number) => (set[bytes + (index >> 3)] >> (7 - (index & 7))) & 1
  let zeros = 0
  while (zeros < 16 && !bit(zeros)) zeros++
  let value = 0
  for (let index = zeros; index <= 2 * zeros; index++) value = value * 2 + bit(index)
  return value - 1
}

/** Ids that no set of the film has. A card's encoder gives both of its sets the same one. */
export function freeSetIds(record: Uint8Array): number[] {
  const { sequenceSets, pictureSets } = readH264Header(record)
  const taken = new Set([...sequenceSets.map((set) => firstNumber(set, 4)), ...pictureSets.map((set) => firstNumber(set, 1))])
  return Array.from({ length: MOST_IDS }, (_, id) => id).filter((id) => !taken.has(id))
}

const withLengths = (units: Uint8Array[], lengthBytes: number) =>
  units.flatMap((unit) => [...Array.from({ length: lengthBytes }, (_, byte) => (unit.length >> (8 * (lengthBytes - 1 - byte))) & 255), ...unit])

/**
 * A key picture with the parameter sets that it needs. Some players forget those of the header once they have met others in
 * the stream, as the pictures of some encoders have them.
 */
export function withParameterSets(picture: Uint8Array, record: Uint8Array): Uint8Array {
  const { lengthBytes, sequenceSets, pictureSets } = readH264Header(record)
  const lengthAt = (at: number) => picture.subarray(at, at + lengthBytes).reduce((length, byte) => length * 256 + byte, 0)
  const kindAt = (at: number) => picture[at + lengthBytes] & 31
  const start = kindAt(0) === DELIMITER ? lengthBytes + lengthAt(0) : 0
  if (kindAt(start) === SEQUENCE_SET) return picture
  return Buffer.concat([picture.subarray(0, start), Buffer.from(withLengths([...sequenceSets, ...pictureSets], lengthBytes)), picture.subarray(start)])
}

/** One header with the sets of all parts, for the profile of the first and the highest level. */
export function mergeH264Headers(records: readonly Uint8Array[]): Uint8Array {
  const headers = records.map(readH264Header)
  const [{ start, lengthBytes, end }] = headers
  if (headers.some((header) => header.lengthBytes !== lengthBytes)) throw new Error('The parts tell the lengths of their pictures differently')
  const sequenceSets = headers.flatMap((header) => header.sequenceSets)
  const pictureSets = headers.flatMap((header) => header.pictureSets)
  return Uint8Array.from([
    ...start.subarray(0, LEVEL), Math.max(...headers.map((header) => header.start[LEVEL])), 0xfc | (lengthBytes - 1),
    0xe0 | sequenceSets.length, ...withLengths(sequenceSets, 2),
    pictureSets.length, ...withLengths(pictureSets, 2),
    ...end,
  ])
}
