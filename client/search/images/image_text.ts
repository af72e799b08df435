import type { ReadWord } from "./image_reader.ts";

/** Below this, photos without a word are full of them. */
const LEAST_CONFIDENCE = 60;

/** The text in an image, row by row. Empty for one without. It is read on this computer. */
export async function convertSingleImageToText(image: Blob): Promise<string> {
  const rows = new Map<string, string[]>();
  for (const { row, text } of await readWords(image)) rows.set(row, [...(rows.get(row) ?? []), text]);
  return [...rows.values()].map((words) => words.join(" ")).join("\n");
}

/** What an image is to be found by: each of its words once. */
export async function getPastedImageOCRWordsForSearch(image: Blob): Promise<string> {
  const words = (await readWords(image)).map(({ text }) => text).filter((text) => /[\p{L}\p{N}]{2}/u.test(text));
  return [...new Set(words)].join(" ");
}

let reader: Worker | undefined;
let waiting = 0;
let last: Promise<unknown> = Promise.resolve();

/** One image at a time. The reader takes much memory, so it goes with the last one. */
function readWords(image: Blob): Promise<ReadWord[]> {
  waiting++;
  const words = last.then(async () => {
    try {
      reader ??= new Worker(new URL("./image_reader.ts", import.meta.url), { type: "module", name: "image reader" });
      return (await askReader(reader, image)).filter(({ confidence }) => confidence >= LEAST_CONFIDENCE);
    } finally {
      waiting--;
      if (waiting === 0) {
        reader?.terminate();
        reader = undefined;
      }
    }
  });
  // Whoever asked for the words hears of it, not the next image.
  last = words.catch(() => {});
  return words;
}

function askReader(worker: Worker, image: Blob): Promise<ReadWord[]> {
  return new Promise((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<{ words: ReadWord[] } | { problem: string }>) =>
      "words" in data ? resolve(data.words) : reject(new Error(data.problem));
    worker.onerror = ({ message }) => reject(new Error(message));
    worker.postMessage(image);
  });
}
