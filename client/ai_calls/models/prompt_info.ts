import { z } from "zod";
import { callServerApi } from "#client/storage/backend/backend_request.ts";

const promptInfo = z.object({ model: z.string(), systemPromptTokens: z.number() });

/** Which model serves a prompt, and how long the backend's own part of it is. Only the backend has the text. */
export function getAIPromptInfo(
  promptName: string,
  args: Record<string, unknown> = {},
): Promise<z.infer<typeof promptInfo>> {
  return callServerApi("/ai/get_text_prompt", {
    method: "POST",
    data: { promptName, payload: args },
    schema: promptInfo,
  });
}
