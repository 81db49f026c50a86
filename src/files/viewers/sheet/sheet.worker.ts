/*
 * Answers the reader's messages from the one workbook it holds, and turns whatever is thrown on
 * the way into an error reply with words for the user.
 */
import type { WorkBook } from '@e965/xlsx'
import type { SheetWorkerReply, SheetWorkerRequest } from './sheet-messages'
import { readWorkbook, sheetPage, workbookFailure } from './sheet-page'

// Parses a workbook once, keeps it, and hands out its pages.

let book: WorkBook | undefined

const answer = (reply: SheetWorkerReply) => postMessage(reply)

addEventListener('message', ({ data }: MessageEvent<SheetWorkerRequest>) => {
  try {
    if (data.type === 'load') {
      book = readWorkbook(new Uint8Array(data.bytes))
      answer({ type: 'loaded', sheets: book.SheetNames })
    } else if (data.type === 'page' && book) {
      // The request's number goes back unchanged, for the reader to match. Before a load has
      // succeeded, a page request gets no reply.
      answer({ type: 'page', request: data.request, ...sheetPage(book, data) })
    }
  } catch (error) {
    answer({ type: 'error', message: workbookFailure(error) })
  }
})
