declare module '@jitsi/rnnoise-wasm/dist/rnnoise.js' {
  /** What the compiled library offers; addresses are places in its memory. */
  interface Rnnoise {
    HEAPF32: Float32Array
    _malloc(bytes: number): number
    /** 0 stands for the model that the library has with it. */
    _rnnoise_create(model: number): number
    _rnnoise_process_frame(state: number, output: number, input: number): number
  }
  export default function createRNNWasmModule(options: { wasmBinary: ArrayBuffer }): Promise<Rnnoise>
}
