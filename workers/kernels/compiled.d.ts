/** The kernels in `picture/`, compiled to WebAssembly while the pages are built: see build-kernels.ts. */
export const kernelBytes: Uint8Array<ArrayBuffer>
