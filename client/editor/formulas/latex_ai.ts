import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { loadTypesetter } from "#client/ui/formulas/typesetting.ts";
import { type LinePrompt, lineAi } from "../line/needs.ts";

/** A formula with what stands around it. */
export type FormulaInText = {
  /** What the line is about. */
  context: string;
  beforeExpression: string;
  currentExpressionText: string;
  afterExpression: string;
};

/** Where the formula stands, and whether somebody waits for the answer. */
export type FormulaCall = Pick<LinePrompt, "zibId" | "tellsOfOutage" | "signal">;

export async function fixInvalidLatex__MAKES_AI_CALL__(args: FormulaInText, call: FormulaCall): Promise<string | null> {
  const answer = await lineAi().runPrompt({ ...call, promptName: "latex_fix_invalid", promptVersion: 1, args });
  return answer ? cleanAiLatexAnswer(answer.output) : null;
}

/** Answers the whole formula. One that was cut short is used as long as it can be read. */
export async function completeLatex__MAKES_AI_CALL__(args: FormulaInText, call: FormulaCall): Promise<string | null> {
  const prompt = { promptName: "latex_completion", aiCallId: crypto.randomUUID() };
  const answer = await lineAi().runPrompt({ ...call, ...prompt, promptVersion: 2, args });
  if (!answer) return null;
  const { output, wasCut, fromCache, usage } = answer;
  const suggestion = await cleanAiLatexAnswer(output);
  if (wasCut) {
    const { finishReason = "", model = "unknown", completion_tokens: tokens } = usage ?? {};
    const completionOutcome = suggestion === null ? "discarded" : suggestion ? "valid-expression" : "empty-expression";
    const sizes = { outputChars: output.length, suggestionChars: suggestion?.length ?? 0 };
    reportErrorToSentry("LaTeX completion reached output cap", {
      level: "warning",
      tags: { ...prompt, finishReason, model, completionOutcome },
      extra: {
        ...sizes,
        contentCount: tokens?.content,
        reasoningCount: tokens?.reasoning,
        fromCache,
        pressedTab: call.tellsOfOutage,
      },
    });
  }
  return suggestion;
}

/** The formula without what models put around it. Null for no answer, and for one that cannot be typeset. */
export async function cleanAiLatexAnswer(output: string): Promise<string | null> {
  let text = output.trim();
  if (text.startsWith("```")) text = text.replace(/^```\w*/, "").replace(/```$/, "");
  if (text.startsWith("$") && text.endsWith("$")) text = text.replace(/^\$+/, "").replace(/\$+$/, "");
  text = text.replace(/^\\\((.*)\\\)$/s, "$1").replace(/^\\\[(.*)\\\]$/s, "$1");
  text = text.trim();
  if (text.toLowerCase() === "none") return null;
  const typeset = await loadTypesetter(text);
  return "html" in typeset(text, true) ? text : null;
}
