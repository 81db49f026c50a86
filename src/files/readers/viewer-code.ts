import { lateModule } from '../../shell/frame/late'

const notLoaded = '预览组件加载失败，请重新打开文件'

/**
 * The way to a viewer and its library. They come with the first file of their format; after a failure, with
 * the next.
 */
export function viewerCode<M>(fetch: () => Promise<M>, patience = 20_000): () => Promise<M> {
  const late = lateModule(fetch, { onDemand: true })
  return () =>
    new Promise((resolve, reject) => {
      const fail = () => reject(new Error(notLoaded))
      const timer = setTimeout(fail, patience)
      void late
        .load()
        .then(resolve, fail)
        .finally(() => clearTimeout(timer))
    })
}
