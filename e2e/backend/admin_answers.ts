import type { AdminRight } from "#client/admin/rights.ts";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import { adminAiCalls } from "./admin_ai_answers.ts";
import type { Answers, Call } from "./answers.ts";
import { curriculumCalls } from "./curriculum_answers.ts";
import { staffCalls } from "./staff_answers.ts";
import { statisticsCalls } from "./statistics_answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** What a call needs: one of these rights, or a role. */
type Needed = AdminRight | readonly AdminRight[] | { role: string };

/**
 * A call of the admin pages: its path as in `Answers`, who may make it, and what it answers when no test says otherwise with
 * `backend.reply`. A function gets the call.
 */
export type AdminCall = readonly [path: string, needed: Needed, answer: unknown];

/** Whoever may not ask is refused, also when the device believes that it may. */
export function adminAnswers(backend: TestBackend): Answers {
  const globalKeys = new Map<string, Record<"value" | "lastUpdatedAt" | "lastUpdatedBy", unknown>>();
  const ofGlobalKeys: readonly AdminCall[] = [
    ["/global_key_value/get_admin", "ADMIN_GLOBAL_KEYS", ({ body }: Call) => globalKeys.get(body.key) ?? null],
    [
      "/global_key_value/set",
      { role: "admin" },
      ({ body: { key, value }, userId, cameAt }: Call) => {
        globalKeys.set(key, { value, lastUpdatedAt: cameAt, lastUpdatedBy: userId });
        return {};
      },
    ],
  ];
  const calls = [
    ...ofGlobalKeys,
    ...staffCalls(backend.fixTickets),
    ...statisticsCalls,
    ...adminAiCalls,
    ...curriculumCalls(),
  ];
  const answers = Object.fromEntries(
    calls.map(([path, needed, answer]) => [
      path,
      (call: Call) => {
        if (!mayCall(call, needed)) return { refuse: "FORBIDDEN", message: "Your account may not do this." };
        const body = backend.replyTo(path, call, answer) as { events: Iterable<StreamEvent> } | undefined;
        if (body?.events) return body;
        return body === undefined ? { refuse: "NOT_FOUND" } : { body };
      },
    ]),
  );
  const valuesForEverybody = () => Object.fromEntries([...globalKeys].map(([key, { value }]) => [key, value]));
  return { ...answers, "/get_global_keys": () => ({ body: valuesForEverybody() }) };
}

function mayCall({ user }: Call, needed: Needed): boolean {
  if (typeof needed === "object" && "role" in needed) return user?.roles?.includes(needed.role) ?? false;
  return [needed].flat().some((right) => user?.rights?.includes(right));
}
