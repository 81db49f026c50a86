import './browser-gaps'
import 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'
