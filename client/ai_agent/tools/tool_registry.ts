/*
 * Gathers the tools into one map by name and runs the calls that the model makes. A call passes a
 * chain of checks before its handler runs: the tool must exist, suit what is on screen and the
 * lesson, and get arguments that its schema accepts. What fails on the way becomes an error result
 * for the model, and only an abort is thrown on. The two functions at the end look up in the same
 * map how far the texts of a result come from elsewhere.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import type { AgentZibIds } from "../controller/agent_zib_ids.ts";
import type { AIAgentToolCall } from "../controller/events.ts";
import { toolSetOfTool } from "../skills/tool_sets.ts";
import { commandTools } from "./command_tools.ts";
import { draftingTools } from "./drafting_tools.ts";
import { helpTools } from "./help_tools.ts";
import { outsideTools } from "./outside_tools.ts";
import { pointerTools } from "./pointer_tools.ts";
import { readingTools } from "./reading_tools.ts";
import { sessionTools } from "./session_tools.ts";
import { sourceTools } from "./source_tools.ts";
import { studyTools } from "./study_tools.ts";
import {
  type AIAgentRuntimeContext,
  type AIAgentToolHandler,
  type AIAgentToolOutcome,
  makeToolErrorResult,
} from "./tool_handler.ts";

/**
 * On equal names the set that is spread later wins. A Map knows only the names put into it, so a
 * call named "constructor" finds nothing, where a plain object would hand out an inherited member.
 */
const handlersByName = new Map<string, AIAgentToolHandler>(
  Object.entries({
    ...readingTools,
    ...draftingTools,
    ...studyTools,
    ...sourceTools,
    ...commandTools,
    ...helpTools,
    ...pointerTools,
    ...outsideTools,
    ...sessionTools,
  }),
);

export const getAIAgentToolRegistry = (): ReadonlyMap<string, AIAgentToolHandler> => handlersByName;

/** Each call gets an answer: the model goes on with a failure better than with silence. */
export async function executeTool(
  call: AIAgentToolCall,
  { zibIds, ...context }: AIAgentRuntimeContext & { zibIds: AgentZibIds },
  /** Of the view in which the tutor stands. */
  ownHandlers: Readonly<Record<string, AIAgentToolHandler>> = {},
): Promise<AIAgentToolOutcome> {
  // A handler of the view goes before one of the same name in the map. Only own properties count,
  // or a name such as "toString" would find an inherited function.
  const isOwn = Object.hasOwn(ownHandlers, call.name);
  const handler = isOwn ? ownHandlers[call.name] : handlersByName.get(call.name);
  if (!handler) return makeToolErrorResult(`There is no tool "${call.name}" here.`);
  const toolSet = toolSetOfTool.get(call.name);
  // A tool that belongs to no set passes here. One that does is refused when there is no snapshot,
  // too, and this holds for the handlers of the view as well.
  if (toolSet && !context.snapshot?.tool_sets?.includes(toolSet)) {
    return makeToolErrorResult(`The tool "${call.name}" does not work with what is on screen now.`);
  }
  // During such a lesson only the handlers of the view and "load_skill" get through.
  if (context.snapshot?.lesson_tools_only && !isOwn && call.name !== "load_skill") {
    return makeToolErrorResult("Only the tools of the lesson can be used now.");
  }
  // The check for null is needed because its typeof is "object", too. An array passes here and is
  // left to the schema of the tool.
  const given = call.invalid ? undefined : parseIfJson(call.arguments);
  if (typeof given !== "object" || given === null) return makeToolErrorResult("The arguments are no JSON.");
  // Ids are translated before the schema sees them, so handlers work with the real ids of notes
  // and not with those the model uses.
  const args = handler.args.safeParse(handler.hasOtherIds ? given : zibIds.mapAgentIdsToZibIds(given));
  if (!args.success) {
    // Only the first issue is told, with its path joined by dots: ["rows", 1] reads as "rows.1".
    const [issue] = args.error.issues;
    return makeToolErrorResult(`Argument "${issue?.path.join(".")}": ${issue?.message}`);
  }
  try {
    return await handler.execute(args.data, context);
  } catch (error) {
    // After an abort nobody waits for a result. So this throws out of the function, before the
    // error is reported or turned into an answer.
    context.signal.throwIfAborted();
    reportErrorToSentry(`AI agent tool call failed (${call.name})`, { extra: { error: String(error) } });
    return makeToolErrorResult(error instanceof Error ? error.message : "The tool failed.");
  }
}

export const isOwnText = (toolName: string): boolean => handlersByName.get(toolName)?.hasOwnTexts === true;

/** The texts of a result in which addresses count as brought along by a source. */
export function sourceTextsOf(toolName: string, modelResult: unknown): string[] {
  if (typeof modelResult !== "object" || modelResult === null) return [];
  // Handlers of a view are not looked up here, so their results count as having no such texts. The
  // filter is needed as a handler may return fields that are not there or are no strings.
  const texts = handlersByName.get(toolName)?.sourceTexts?.(modelResult) ?? [];
  return texts.filter((text) => typeof text === "string");
}
