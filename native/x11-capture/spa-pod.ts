// How PipeWire writes down what a stream may be and what it is: a size, a type and a body each, in steps of eight bytes.

const [idType, intType, rectangleType, fractionType, objectType, choiceType] = [3, 4, 10, 11, 15, 19]
const [range, oneOf, flags] = [1, 3, 4]

const numbers = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 4)
  values.forEach((value, index) => bytes.writeInt32LE(value | 0, index * 4))
  return bytes
}

const pod = (type: number, body: Buffer) => {
  const whole = Buffer.concat([numbers(body.length, type), body])
  return Buffer.concat([whole, Buffer.alloc((8 - (whole.length % 8)) % 8)])
}

const choice = (kind: number, type: number, size: number, ...values: number[]) =>
  pod(choiceType, Buffer.concat([numbers(kind, 0, size, type), numbers(...values)]))

export const spa = {
  id: (value: number) => pod(idType, numbers(value)),
  int: (value: number) => pod(intType, numbers(value)),
  /** The first one is the preferred one, here and below. */
  oneOfIds: (...values: number[]) => choice(oneOf, idType, 4, values[0], ...values),
  intBetween: (preferred: number, least: number, most: number) => choice(range, intType, 4, preferred, least, most),
  intWithFlags: (value: number) => choice(flags, intType, 4, value),
  sizeBetween: (...sides: [number, number, number, number, number, number]) => choice(range, rectangleType, 8, ...sides),
  rateBetween: (...fractions: [number, number, number, number, number, number]) => choice(range, fractionType, 8, ...fractions),
  object: (type: number, param: number, properties: [key: number, value: Buffer][]) =>
    pod(objectType, Buffer.concat([numbers(type, param), ...properties.map(([key, value]) => Buffer.concat([numbers(key, 0), value]))])),
}

/** The first two numbers of each property of an object's body. */
export function readProperties(body: Buffer): Map<number, [number, number]> {
  const properties = new Map<number, [number, number]>()
  for (let at = 8; at + 16 <= body.length;) {
    const [key, size, type] = [body.readUInt32LE(at), body.readUInt32LE(at + 8), body.readUInt32LE(at + 12)]
    const value = body.subarray(at + (type === choiceType ? 32 : 16))
    properties.set(key, [value.readUInt32LE(0), size > 4 ? value.readUInt32LE(4) : 0])
    at += 16 + Math.ceil(size / 8) * 8
  }
  return properties
}
