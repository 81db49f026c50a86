import wasm from 'occt-import-js/dist/occt-import-js.wasm?url'
import { importMeshes, type StepWorkerReply, type StepWorkerRequest } from './mesh-import'

const answer = (reply: StepWorkerReply) => postMessage(reply)

addEventListener('message', async ({ data }: MessageEvent<StepWorkerRequest>) => {
  try {
    answer({ result: await importMeshes(new Uint8Array(data.bytes), data.format, wasm) })
  } catch (error) {
    // The importer's binary did not come, or has crashed: that is an error of the worker, not of the file.
    if (error instanceof WebAssembly.RuntimeError) reportError(error)
    else answer({ error: (error as Error | undefined)?.message || '模型解析失败' })
  }
})
