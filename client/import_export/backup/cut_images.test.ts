/*
 * Looks through two notes and then asks for the files they show, in that order, with an editor in
 * place of the real one that writes into each blanked file how many images it was given.
 */
import { expect, test } from "vitest";
import { pictureEditors } from "#client/editor/images/needs.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { provide } from "#libs/shared/service.ts";
import type { ArchiveFile } from "../export/archive_file.ts";
import { CutImages } from "./cut_images.ts";

test("a file is left blank where all images that show it are cropped, and only there", async () => {
  const ink = {
    withoutCutParts: async (images: readonly object[]) => new Blob([String(images.length)], { type: "image/png" }),
  };
  provide(pictureEditors, { ink: async () => ink as never });
  const crop = { x: 0, y: 0, width: 9, height: 9 };
  const image = (name: string) => ({ i: "i", url: `%LOCAL_FILE%${name}`, textData: "secret" });
  const cropped = (name: string) => ({
    ...image(name),
    drawingData: { bounds: { type: "fixed", width: 99, height: 99, crop } },
  });
  const images = new CutImages();
  const notes = [
    {
      _id: "a",
      dup_key: "b.[i:%LOCAL_FILE%cut.png]",
      key: [cropped("cut.png"), cropped("both.png")],
      value: [cropped("cut.png")],
    },
    { _id: "b", key: [image("both.png"), image("whole.png")] },
  ] as unknown as StoredDocument[];
  // Of five images three are cropped and lose their words; both.png and whole.png in the second
  // note keep them.
  expect(JSON.stringify(images.lookIn(notes)).match(/secret/g)).toHaveLength(2);
  const archive = { keepFile: async (file: Blob, ending: string) => `${await file.text()}.${ending}` };
  const names = ["cut.png", "both.png", "whole.png"];
  const files = names.map((name) => images.blankedFile(name, archive as unknown as ArchiveFile, "kb"));
  // The cropped cut.png stands in a key and in a value, hence 2; both.png is seen whole in the
  // second note, and whole.png is cropped nowhere.
  expect(await Promise.all(files)).toEqual(["2.png", undefined, undefined]);
});
