import wasm from 'occt-import-js/dist/occt-import-js.wasm?url'
import { importMeshes, loadImporter, type StepWorkerReply, type StepWorkerRequest } from './mesh-import'

const answer = (reply: StepWorkerReply) => postMessage(reply)

addEventListener('message', async ({ data }: MessageEvent<StepWorkerRequest>) => {
  // An importer that doesn't come is an error of the worker, not of the file.
  const importer = await loadImporter(wasm).catch(reportError)
  if (!importer) return
  try {
    answer({ result: importMeshes(importer, new Uint8Array(data.bytes), data.format) })
  } catch (error) {
    answer({ error: (error as Error | undefined)?.message || '模型解析失败' })
  }
})
