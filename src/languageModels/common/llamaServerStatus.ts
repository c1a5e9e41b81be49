/** The build of the server that last started. */
export type GpuBackend = 'vulkan' | 'cpu' | 'metal' | null;

export interface LlamaServerStatus {
  /** There is a program that could be started. */
  available: boolean;
  running: boolean;
  port: number | null;
  modelPath: string | null;
  /** The file's name without `.gguf`. */
  modelName: string | null;
  backend: GpuBackend;
  gpuAccelerated: boolean;
}
