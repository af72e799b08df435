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
  const block = (title: string, lines: readonly Response[]) =>
    lines.length > 0 ? [`--- ${title} ---`, ...lines.map(({ question, answer }) => `${question}: ${answer}`), ""] : [];
  return [...block("Responses", responses), ...block("Debug Info", facts), "Description of the issue:", "", ""].join(
    "\n",
  );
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
