/*
 * Checks what is taken along when lines or drawings come from another knowledge base. The first
 * test runs `bringFiles` against a mocked host, which records each copy as a pair of paths instead
 * of touching the disk. The second calls `drawingFromElsewhere` directly and needs no files.
 */
import { expect, test, vi } from "vitest";
import { readLines } from "./copied_lines.ts";
import { bringFiles, drawingFromElsewhere } from "./foreign_lines.ts";

/**
 * `vi.mock` factories run before the imports, so the list they write to has to be hoisted too.
 */
const copied = vi.hoisted(() => [] as string[][]);
vi.mock("#client/runtime/window/desktop_host.ts", async (original) => ({
  ...(await original<object>()),
  // In "new" only `known.webm` exists, so that one is skipped as already there; every path without
  // "new" exists.
  ipcExists: async (file: string) => !file.includes("new") || file.endsWith("known.webm"),
  ipcCopyFile: async (...files: string[]) => void copied.push(files),
}));
vi.mock("#client/storage/ids/knowledge_base_folder.ts", () => ({
  getLocalKnowledgeBaseDirectory: (id: string) => (id === "unknown" ? undefined : `/${id}`),
}));

test("sounds of lines and cells, linked files and photos in drawings come from another knowledge base, and nothing but its files", async () => {
  const sound = (name: string) => ({ i: "a", url: name });
  const photo = { _id: "p", type: "image", url: "%LOCAL_FILE%photo.webm" };
  const linked = { i: "m", text: "slides", linkUrl: "%LOCAL_FILE%slides.webm" };
  const table = [{ cells: [[sound("%LOCAL_FILE%cell.webm")]] }];
  const lines = readLines([
    { key: ["a", sound("%LOCAL_FILE%line.webm"), sound("%LOCAL_FILE%known.webm"), sound("https://example.com/a.mp3")] },
    { key: [linked], children: [{ key: [sound("%LOCAL_FILE%../notes.db")] }, { key: [], kind: { table } }] },
    { key: [{ i: "r", imgId: "x", drawing: { items: [photo] } }] },
  ]);
  await bringFiles(lines, { knowledgeBaseId: "old", names: {} }, "new");
  await bringFiles(lines, { knowledgeBaseId: "unknown", names: {} }, "new");
  // Sounds are gathered first, then links, then photos: "cell" precedes "slides" though it stands
  // below it. The second call adds nothing, as "unknown" has no directory.
  expect(copied).toEqual(
    ["line", "cell", "slides", "photo"].map((name) => [`/old/files/${name}.webm`, `/new/files/${name}.webm`]),
  );
});

test("what is drawn names notes of another knowledge base by words, and leaves out areas of its PDFs", () => {
  const items = [
    { _id: "a", type: "text", text: ["see ", { i: "q" as const, _id: "anna" }] },
    { _id: "b", type: "document_embed", zibId: "cell" },
    { _id: "c", type: "pdf_area_highlight", zibId: "area" },
  ];
  const origin = { knowledgeBaseId: "old", names: { anna: "Anna", cell: "The cell" } };
  const texts = drawingFromElsewhere(items, origin).map(({ type, text }) => [type, text?.join("")]);
  expect(texts).toEqual([
    ["text", "see Anna"],
    ["text", "The cell"],
  ]);
});
