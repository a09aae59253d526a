// The package is optional, and so are its own types. These are the parts that this folder uses.
declare module 'koffi' {
  type Pointer = unknown
  interface Koffi {
    load(library: string): { func(signature: string): (...values: unknown[]) => Pointer }
    alloc(type: string, length: number): Pointer
    encode(place: Pointer, type: string, value: unknown, length?: number): void
    decode(place: Pointer, offset: number, type: string): Pointer
    view(place: Pointer, length: number): ArrayBuffer
    proto(signature: string): unknown
    pointer(type: unknown): unknown
    register(act: (...values: never[]) => void, type: unknown): Pointer
  }
  const koffi: Koffi
  export default koffi
}
