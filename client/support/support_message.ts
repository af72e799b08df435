/**
 * Builds the plain-text messages that support receives and finds the user's own words in them
 * again. `imageSyncingText` and `missingNotesText` turn answers and facts into question and answer
 * pairs, and `supportMessageText` lays these out in two titled blocks above the place for the
 * description. `wordsWrittenInto` relies on that layout: the last line that isn't blank marks
 * where the user's words begin.
 */
export interface Response {
  question: string;
  answer: string;
}

interface SupportMessage {
  responses: readonly Response[];
  /** What the application knows by itself. */
  facts: readonly Response[];
}

/** Ends where the user goes on writing. Support reads it, so it is never translated. */
export function supportMessageText({ responses, facts }: SupportMessage): string {
  // A block without lines vanishes together with its title; otherwise the empty string at its end
  // makes a blank line before what follows.
  const block = (title: string, lines: readonly Response[]) =>
    lines.length > 0 ? [`--- ${title} ---`, ...lines.map(({ question, answer }) => `${question}: ${answer}`), ""] : [];
  // The two empty entries at the end become two line breaks, so the user starts below an empty
  // line.
  return [...block("Responses", responses), ...block("Debug Info", facts), "Description of the issue:", "", ""].join(
    "\n",
  );
}

/** What somebody has added to a message that began as `prepared`: that part tells how things were then, and is made anew. */
export function wordsWrittenInto(prepared: string, message: string): string {
  // The usual case, in which everything after the prepared text is kept exactly, blank lines
  // included.
  if (message.startsWith(prepared)) return message.slice(prepared.length);
  // The facts may differ from those in the message, so only the last line is looked for. With
  // "Description of the issue:" as that line, "Version: 1\nDescription of the issue:\n\nSlow."
  // gives "Slow.". If the line is missing or `prepared` is blank, the whole message counts as the
  // user's words.
  const lastLine = prepared.trimEnd().split("\n").at(-1)!;
  const end = lastLine ? message.lastIndexOf(lastLine) : -1;
  return end < 0 ? message : message.slice(end + lastLine.length).trimStart();
}

export const uploadTimes = {
  last_1_day: "Last 1 day",
  last_7_days: "Last 7 days",
  longer_than_7_days: "Longer than 7 days ago",
} as const;

interface ImageSyncing {
  responses: readonly Response[];
  uploadTime: keyof typeof uploadTimes;
  hasConnection: boolean;
  hasForcedSync: boolean;
  device: string;
}

export function imageSyncingText({
  responses,
  uploadTime,
  hasConnection,
  hasForcedSync,
  device,
}: ImageSyncing): string {
  // Written twice, once as an answer and once as a fact, so both lines agree.
  const answer = uploadTimes[uploadTime];
  return supportMessageText({
    responses: [...responses, { question: "Upload time", answer }],
    facts: [
      { question: "Issue Type", answer: "Image syncing" },
      { question: "Connection Check", answer: hasConnection ? "Passed" : "Failed" },
      { question: "Device", answer: device },
      { question: "Force Sync Clicked", answer: hasForcedSync ? "Yes" : "No" },
      { question: "Upload Time", answer },
    ],
  });
}

/** What somebody has said and tried who can't find their notes. */
export interface MissingNotesAnswers {
  isSameDevice?: boolean;
  contentType?: "typed" | "handwritten" | "images";
  handwrittenType?: "document" | "within_document";
  tried: readonly MissingNotesStep[];
}

/**
 * The order here is the order of the lines in the message, and the texts complete "Tried ...". A
 * new step needs only an entry here, since the type is derived from the list.
 */
const missingNotesSteps = ["complete trash", "search", "recently edited", "orphan scan"] as const;
export type MissingNotesStep = (typeof missingNotesSteps)[number];

const contentTypes = { typed: "Typed document", handwritten: "Handwritten document", images: "Images or PDFs" };
const handwrittenTypes = { document: "Entire document missing", within_document: "Content within a document" };

/**
 * Every question gets a line even without an answer: "No", "Unknown" or "N/A". The platform is
 * matched without regard to case and must begin with "win" to count as Windows, so "Win32" does
 * and "darwin" goes on to the Mac test. An id that isn't 24 hexadecimal digits is left out with
 * its line.
 */
export function missingNotesText(
  { isSameDevice = false, contentType, handwrittenType, tried }: MissingNotesAnswers,
  { version, platform, knowledgeBaseId }: { version: string; platform: string; knowledgeBaseId: string },
): string {
  const yesOrNo = (isSo: boolean) => (isSo ? "Yes" : "No");
  // "Darwin" has "win" in it too.
  const system = /^win/i.test(platform) ? "Windows Desktop" : /mac|darwin/i.test(platform) ? "Mac Desktop" : "Desktop";
  // Others are known to nobody but this computer.
  const isSynchronised = /^[\da-f]{24}$/i.test(knowledgeBaseId);
  return supportMessageText({
    responses: [
      { question: "Reason", answer: "Recovery - Missing bullet or notes" },
      { question: "Flow", answer: "Find Missing Bullet" },
      { question: "Same device", answer: yesOrNo(isSameDevice) },
      { question: "Missing content type", answer: contentType ? contentTypes[contentType] : "Unknown" },
      { question: "Handwritten missing type", answer: handwrittenType ? handwrittenTypes[handwrittenType] : "N/A" },
      ...missingNotesSteps.map((step) => ({ question: `Tried ${step}`, answer: yesOrNo(tried.includes(step)) })),
    ],
    facts: [
      { question: "Version", answer: version },
      { question: "Device", answer: system },
      ...(isSynchronised ? [{ question: "Current knowledge base ID", answer: knowledgeBaseId }] : []),
    ],
  });
}
