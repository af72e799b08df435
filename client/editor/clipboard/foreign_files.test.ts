import { expect, test, vi } from "vitest";
import { readLines } from "./copied_lines.ts";
import { bringFiles } from "./foreign_lines.ts";

const copied = vi.hoisted(() => [] as string[][]);
vi.mock("#client/runtime/window/desktop_host.ts", async (original) => ({
  ...(await original<object>()),
  ipcExists: async (file: string) => !file.includes("new") || file.endsWith("known.webm"),
  ipcCopyFile: async (...files: string[]) => void copied.push(files),
}));
vi.mock("#client/storage/ids/knowledge_base_folder.ts", () => ({
  getLocalKnowledgeBaseDirectory: (id: string) => (id === "unknown" ? undefined : `/${id}`),
}));

test("sounds of lines and cells come along from another knowledge base, and nothing but its files", async () => {
  const sound = (name: string) => ({ i: "a", url: name });
  const table = [{ cells: [[sound("%LOCAL_FILE%cell.webm")]] }];
  const lines = readLines([
    { key: ["a", sound("%LOCAL_FILE%line.webm"), sound("%LOCAL_FILE%known.webm"), sound("https://example.com/a.mp3")] },
    { key: [], children: [{ key: [sound("%LOCAL_FILE%../notes.db")] }, { key: [], kind: { table } }] },
  ]);
  await bringFiles(lines, { knowledgeBaseId: "old", names: {} }, "new");
  await bringFiles(lines, { knowledgeBaseId: "unknown", names: {} }, "new");
  expect(copied).toEqual(["line", "cell"].map((name) => [`/old/files/${name}.webm`, `/new/files/${name}.webm`]));
});
