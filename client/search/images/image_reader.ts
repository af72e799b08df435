import englishAddress from "@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz?url";
import createCore from "tesseract.js-core/tesseract-core-simd-lstm.js";
import coreAddress from "tesseract.js-core/tesseract-core-simd-lstm.wasm?url";

/** A worker of its own: reading an image takes seconds. It gets images and answers their words, one after the other. */

export interface ReadWord {
  text: string;
  /** Of the row that it stands in. */
  row: string;
  /** In percent. */
  confidence: number;
}

/** A larger image takes longer and says no more. */
const LONGEST_SIDE = 2400;

const reading = open();

addEventListener("message", async ({ data }: MessageEvent<Blob>) => {
  try {
    postMessage({ words: await read(data) });
  } catch (error) {
    postMessage({ problem: String(error) });
  }
});

async function open() {
  const [core, language] = await Promise.all([
    createCore({ locateFile: () => coreAddress }),
    fetch(englishAddress).then(({ body }) =>
      new Response(body!.pipeThrough(new DecompressionStream("gzip"))).arrayBuffer(),
    ),
  ]);
  core.FS.writeFile("eng.traineddata", new Uint8Array(language));
  const reader = new core.TessBaseAPI();
  if (reader.Init(null, "eng", 1) === -1) throw new Error("The model for reading images cannot be used");
  return { core, reader };
}

async function read(image: Blob): Promise<ReadWord[]> {
  const { core, reader } = await reading;
  core.FS.writeFile("/input", await toPng(image));
  if (reader.SetImageFile(1, 0) === 1) throw new Error("The image cannot be read");
  reader.Recognize(null);
  return reader
    .GetTSVText(0)
    .split("\n")
    .map((line) => line.split("\t"))
    .filter(([level]) => level === "5")
    .map((columns) => ({ text: columns[11], row: columns.slice(1, 5).join(), confidence: Number(columns[10]) }));
}

/** On white ground, as drawings with a transparent one are meant. */
async function toPng(image: Blob): Promise<Uint8Array> {
  const bitmap = await createImageBitmap(image);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(bitmap.width, bitmap.height));
  const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale));
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#fff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  bitmap.close();
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}
