import { expect, test, vi } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { runLearningPrompt } from "../../pipeline/learning_prompt.ts";
import { uploadQuizExampleExam } from "./exam_styles.ts";

vi.mock("../../pipeline/learning_prompt.ts", () => ({ runLearningPrompt: vi.fn() }));

const upload = (text: string, output: string) => {
  vi.mocked(runLearningPrompt).mockResolvedValue({ output } as Awaited<ReturnType<typeof runLearningPrompt>>);
  return uploadQuizExampleExam({} as ZibObject, new File([text], "finals.txt"));
};

test("a former exam gives its manner and its text, and one that can't be read says so in plain words", async () => {
  const { exampleText, style } = await upload(
    "1. Why does ice float?\n",
    '{"examName":"Finals","setStructure":"none"}',
  );
  expect(style).toEqual({ kind: "custom", title: "Finals", styleGuide: "", setStructure: "single" });
  expect(exampleText).toBe("1. Why does ice float?");
  await expect(upload("1. Why?", "<html>")).rejects.toThrow("Could not read this exam.");
  await expect(upload(" ", '{"examName":"Finals"}')).rejects.toThrow("Could not read this exam.");
});
