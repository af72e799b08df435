import { customRendererArguments } from "#client/ai_calls/calls/custom_renderers.ts";
import type { CustomRenderer } from "./events.ts";

/** What is stored or comes from elsewhere. A message whose view cannot be read, or is not for its side, shows its text. */
export function parseCustomRenderer(value: unknown, role: "user" | "assistant"): CustomRenderer | undefined {
  const { type, args } = (value ?? {}) as Record<string, unknown>;
  if (typeof type !== "string" || !Object.hasOwn(customRendererArguments, type)) return undefined;
  if ((type === "explain") !== (role === "user")) return undefined;
  const read = customRendererArguments[type as CustomRenderer["type"]].safeParse(args);
  return read.success ? ({ type, args: read.data } as CustomRenderer) : undefined;
}
