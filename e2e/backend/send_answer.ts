/*
 * Writes one answer of the test backend to an HTTP response, and spoils it on the way if a
 * disturbance asks for that. Disturbances that concern the whole response are dealt with first,
 * then event streams, refusals and plain bodies. A stream is written event by event until it is
 * complete or has reached the place where it should break, and the rest is then left to a function
 * that ends it in the wanted way. A silent disturbance leaves the response open on purpose.
 */
import type { ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import type { StreamEvent } from "#client/storage/backend/event_stream.ts";
import { IDENTIFIER_HEADER } from "#client/storage/backend/server_identifier.ts";
import { type Answer, type Disturbance, refusal } from "./answers.ts";

const PAGE = "<!doctype html><title>Welcome</title><p>Please accept the terms of this network.</p>";
const REFUSED = "Sorry, I cannot.";

/**
 * The order of the cases decides which one wins. A refusal that is the answer itself comes before
 * one that a disturbance asks for. "stranger" only takes a header away, which must happen before
 * the headers are written, and then goes on as usual.
 */
export async function sendAnswer(response: ServerResponse, answer: Answer, disturbance?: Disturbance): Promise<void> {
  if (disturbance?.kind === "loseAnswer") return void response.destroy();
  if (disturbance?.kind === "stranger") response.removeHeader(IDENTIFIER_HEADER);
  if (disturbance?.kind === "nonsense" && disturbance.what === "html") {
    // Stands before the branch for streams, so a request for a stream also gets this page, with a
    // status of 200.
    return void response.writeHead(200, { "content-type": "text/html" }).end(PAGE);
  }
  // Leaves before the general delay, because in a stream "slow" means a wait before each event and
  // not a single one.
  if ("events" in answer) return sendStream(response, answer.events, disturbance);
  if (disturbance?.kind === "slow") await sleep(disturbance.ms);
  if (disturbance?.kind === "silent") return;
  if ("refuse" in answer) return sendRefusal(response, answer.refuse, answer.message, answer.extensions);
  if (disturbance?.kind === "refuse") return sendRefusal(response, disturbance.code, undefined, disturbance.extensions);
  const { body, status = 200, headers = { "content-type": "application/json" } } = answer;
  // JSON.stringify gives undefined for an undefined body, and Buffer.from would throw on that. The
  // body is then empty.
  const whole = Buffer.isBuffer(body) ? body : Buffer.from(JSON.stringify(body) ?? "");
  // A fraction is cut off: of 7 bytes the first 3 remain.
  const cut = whole.subarray(0, whole.length / 2);
  response.writeHead(status, headers);
  // Destroyed only in the callback, so that the first half is handed over before the connection
  // breaks.
  if (disturbance?.kind === "end") return void response.write(cut, () => response.destroy());
  if (disturbance?.kind !== "nonsense") return void response.end(whole);
  // Unlike a connection that breaks, these responses end properly: "text" is valid JSON, but only
  // a sentence, and "cut" stops in the middle of the body.
  response.end({ text: JSON.stringify(REFUSED), empty: "", cut, html: PAGE }[disturbance.what]);
}

function sendRefusal(response: ServerResponse, ...refused: Parameters<typeof refusal>): void {
  const { statusCode, body } = refusal(...refused);
  response.writeHead(statusCode, { "content-type": "application/json" }).end(JSON.stringify(body));
}

async function sendStream(
  response: ServerResponse,
  given: Iterable<StreamEvent> | AsyncIterable<StreamEvent>,
  disturbance?: Disturbance,
): Promise<void> {
  const isSilent = disturbance?.kind === "silent";
  // The number of events to send before the break. With 2, two are written and the third goes to
  // breakStream; silence without a number begins before the first. Undefined never equals the
  // count, so the break then waits for the "done" event.
  const after = disturbance && "after" in disturbance ? disturbance.after : isSilent ? 0 : undefined;
  // Nothing is written yet, so the refusal can still have its own status code.
  if (disturbance?.kind === "refuse" && after === undefined) {
    return sendRefusal(response, disturbance.code, undefined, disturbance.extensions);
  }
  const write = (text: string) => new Promise<void>((resolve) => response.write(text, () => resolve()));
  response.writeHead(200, { "content-type": "text/event-stream" });
  await write(": ping\n\n");
  // A line that begins with a colon is a comment in an event stream, and readers skip it. In
  // silence these are left out as well, so nothing shows that the connection lives.
  const pings = setInterval(() => isSilent || response.write(": ping\n\n"), 15_000);
  // Without this the timer would go on after the stream has ended or the reader has left.
  response.on("close", () => clearInterval(pings));
  let sent = 0;
  for await (const event of disturbance?.kind === "nonsense" ? nonsense(given, disturbance.what) : given) {
    if (response.destroyed) return;
    if (disturbance?.kind === "slow") await sleep(disturbance.ms);
    const isDone = event.t === "done";
    // If the stream is shorter than the number asked for, it breaks in place of "done". With 5
    // asked for and 3 events before the end, the reader gets 3 and no proper end.
    if (disturbance && (sent === after || (isDone && ["silent", "refuse", "end"].includes(disturbance.kind)))) {
      return breakStream(response, write, event, disturbance);
    }
    if (isDone && disturbance?.kind === "capped") event.usage = { ...event.usage, finishReason: "length" };
    await write(`data: ${JSON.stringify(event)}\n\n`);
    sent++;
  }
  response.end();
}

async function breakStream(
  response: ServerResponse,
  write: (text: string) => Promise<void>,
  next: StreamEvent,
  disturbance: Disturbance,
): Promise<void> {
  // The status of 200 has long been sent, so the refusal can only come as an event.
  if (disturbance.kind === "refuse") {
    const { error } = refusal(disturbance.code, undefined, disturbance.extensions).body;
    await write(`data: ${JSON.stringify({ t: "failed", error })}\n\n`);
  }
  if (disturbance.kind === "end") {
    // Ten characters of an event that begins with its type are {"t":"text, without the blank line
    // that would complete it.
    if (disturbance.how === "inside") await write(`data: ${JSON.stringify(next).slice(0, 10)}`);
    if (disturbance.how === "broken") {
      // A browser drops what its page has not read by then.
      if (disturbance.after) await sleep(1000);
      return void response.destroy();
    }
  }
  if (disturbance.kind !== "silent") response.end();
}

/** What models write when they go wrong, in a stream that is whole. */
async function* nonsense(given: Iterable<StreamEvent> | AsyncIterable<StreamEvent>, what: string) {
  // The whole stream is read before anything is passed on, since half of it can be taken only when
  // its length is known.
  const events: StreamEvent[] = [];
  for await (const event of given) events.push(event);
  // Relies on "done" being the last event. It is sent in each case, so the stream looks complete,
  // and for "empty" it is all there is.
  const done = events.pop()!;
  if (what === "text") yield { t: "text", text: REFUSED };
  if (what === "cut") yield* events.slice(0, events.length / 2);
  yield done;
}
