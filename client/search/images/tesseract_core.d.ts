declare module "tesseract.js-core/tesseract-core-simd-lstm.js" {
  interface TesseractCore {
    FS: { writeFile(path: string, data: Uint8Array): void };
    TessBaseAPI: new () => {
      /** Answers -1 when that has failed. Kind 1 is that of the small models. */
      Init(path: null, language: string, kind: number): number;
      /** Reads "/input", turned as the file says and by an angle. Answers 1 when that has failed. */
      SetImageFile(orientation: number, angle: number): number;
      Recognize(monitor: null): number;
      GetTSVText(page: number): string;
    };
  }
  export default function createCore(options: { locateFile(): string }): Promise<TesseractCore>;
}
