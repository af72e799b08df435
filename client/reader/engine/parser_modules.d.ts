/** They are loaded for what they leave in the global scope. */
declare module "pdfjs-dist/build/pdf.worker.mjs";
declare module "pdfjs-dist/legacy/build/pdf.worker.mjs";
