import { lateModule } from '../../shell/frame/late'

const unreached = '预览组件加载失败，请重新打开文件'

/**
 * The way to a viewer and its library. They come with the first file of their format; after a failure, with
 * the next.
 */
export function viewerCode<M>(fetch: () => Promise<M>, patience = 20_000): () => Promise<M> {
  const late = lateModule(fetch, { onDemand: true, unreached })
  return () =>
    new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(unreached)), patience)
      void late
        .load()
        .then(resolve, reject)
        .finally(() => clearTimeout(timer))
    })
}
