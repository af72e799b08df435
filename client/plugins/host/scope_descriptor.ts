import { z } from "zod";

/** Whether a plugin may also change the notes, not only read them. */
const level = z.enum(["read", "write"]).default("read");
const name = z.string().min(1);

/** Some of the user's notes, as a plugin asks for them. An empty name would stand for all notes, and is refused. */
export const scopeDescriptor = z.discriminatedUnion("type", [
  z.object({ type: z.literal("All"), level }),
  z.object({ type: z.literal("DescendantsOfId"), zibId: name, level }),
  z.object({ type: z.literal("DescendantsOfName"), zibName: name, level }),
  z.object({ type: z.literal("Powerup"), powerupCode: name, level }),
  z.object({ type: z.literal("FocusedSubtree"), level }),
  z.object({ type: z.literal("KnowledgeBaseInfo"), level }),
]);
export type ScopeDescriptor = z.infer<typeof scopeDescriptor>;

export const isSameScope = (one: ScopeDescriptor, other: ScopeDescriptor): boolean =>
  JSON.stringify(Object.entries(one).sort()) === JSON.stringify(Object.entries(other).sort());
