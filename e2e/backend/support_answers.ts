/*
 * Answers for support messages, repair tickets and screen recordings, keyed by path and merged
 * into those of the test backend.
 */
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** Messages and reports to support, mends from there, and the study in which users record their screen. */
export function supportAnswers(backend: TestBackend): Answers {
  // A recording started without a sessionId gets "session" and segment 1. One that names its
  // session keeps it and gets segment 2.
  return {
    "/support/send_message": () => ({ body: {} }),
    "/support/get_ticket"(call) {
      // A reply set by a test goes before the stored ticket. With neither, the call is refused.
      const ticket = backend.replyTo("/support/get_ticket", call, backend.fixTickets.get(call.body.ticketId));
      return ticket ? { body: ticket } : { refuse: "NOT_FOUND", message: "There is no such ticket for you." };
    },
    "/errors/upload_debug_info": () => ({ body: { url: "/log1" } }),
    "/screen_recording_reward/start": ({ body }) => ({
      body: { sessionId: body.sessionId ?? "session", segment: body.sessionId ? 2 : 1, recordedMs: 0 },
    }),
    "/screen_recording_reward/slice_upload_url": () => ({ body: { signedUrl: `${backend.url}/user_files/slices/1` } }),
    "/screen_recording_reward/slice_uploaded": () => ({ body: {} }),
    "/screen_recording_reward/done": () => ({ body: { rewardGranted: true } }),
  };
}
