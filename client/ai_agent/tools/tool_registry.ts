import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import type { AgentZibIds } from "../controller/agent_zib_ids.ts";
import type { AIAgentToolCall } from "../controller/events.ts";
import { commandTools } from "./command_tools.ts";
import { draftingTools } from "./drafting_tools.ts";
import { outsideTools } from "./outside_tools.ts";
import { readingTools } from "./reading_tools.ts";
import {
  type AIAgentRuntimeContext,
  type AIAgentToolHandler,
  type AIAgentToolOutcome,
  makeToolErrorResult,
} from "./tool_handler.ts";

const handlersByName = new Map<string, AIAgentToolHandler>(
  Object.entries({ ...readingTools, ...draftingTools, ...commandTools, ...outsideTools }),
);

export const getAIAgentToolRegistry = (): ReadonlyMap<string, AIAgentToolHandler> => handlersByName;

/** Each call gets an answer: the model goes on with a failure better than with silence. */
export async function executeTool(
  call: AIAgentToolCall,
  { zibIds, ...context }: AIAgentRuntimeContext & { zibIds: AgentZibIds },
): Promise<AIAgentToolOutcome> {
  const handler = handlersByName.get(call.name);
  if (!handler) return makeToolErrorResult(`There is no tool "${call.name}" here.`);
  const given = call.invalid ? undefined : parseIfJson(call.arguments);
  if (typeof given !== "object" || given === null) return makeToolErrorResult("The arguments are no JSON.");
  const args = handler.args.safeParse(zibIds.mapAgentIdsToZibIds(given));
  if (!args.success) {
    const [issue] = args.error.issues;
    return makeToolErrorResult(`Argument "${issue?.path.join(".")}": ${issue?.message}`);
  }
  try {
    return await handler.execute(args.data, context);
  } catch (error) {
    context.signal.throwIfAborted();
    reportErrorToSentry(`AI agent tool call failed (${call.name})`, { extra: { error: String(error) } });
    return makeToolErrorResult(error instanceof Error ? error.message : "The tool failed.");
  }
}

/** The texts of a result in which addresses count as brought along by a source. */
export function sourceTextsOf(toolName: string, modelResult: unknown): string[] {
  if (typeof modelResult !== "object" || modelResult === null) return [];
  const texts = handlersByName.get(toolName)?.sourceTexts?.(modelResult) ?? [];
  return texts.filter((text) => typeof text === "string");
}
