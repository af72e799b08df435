import type { AiUsage } from "#client/ai_calls/calls/ai_call.ts";

/* What the AI console keeps in the browser: runs that one can come back to, and what somebody was writing. */

export type MessagePart =
  | { type: "text"; text: string }
  | { type: "image_url"; image_url: { url: string } }
  /** Pasted images stand in the message itself, as text. */
  | { type: "image_data_string"; image_data_string: string }
  | { type: "image_data"; image_data: { data: string } };

export interface ConsoleMessage {
  role: "user" | "assistant";
  parts: readonly MessagePart[];
}

export interface ConsolePrompt {
  systemPrompt: string;
  messages: readonly ConsoleMessage[];
  /** JSON. The empty text means none. */
  responseSchema: string;
  googleSearchGrounding: boolean;
}

export interface ModelParameters {
  temperature?: number;
  maxOutputTokens?: number;
}

export interface ModelConfig extends ModelParameters {
  id: string;
  model: string;
}

export interface ConsoleResult {
  config: ModelConfig;
  status: "running" | "done" | "error" | "stopped";
  output: string;
  reasoning?: string;
  usage?: AiUsage;
  error?: string;
  startedAt: number;
  finishedAt?: number;
}

export interface AiConsoleRun {
  id: string;
  title: string;
  createdAt: number;
  prompt: ConsolePrompt;
  /** One for each model that was asked. */
  results: readonly ConsoleResult[];
}

/** As runs were kept when the console asked one model with one message. */
export interface OlderConsoleRun {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  systemPrompt: string;
  userPrompt: string;
  model: string;
  parameters?: ModelParameters;
  output: string;
  reasoning?: string;
  usage?: AiUsage;
  error?: string | null;
  done?: boolean;
}

export function upgradeAiConsoleRun(record: AiConsoleRun | OlderConsoleRun): AiConsoleRun {
  if ("prompt" in record) return record;
  const { id, title, createdAt, updatedAt, systemPrompt, userPrompt, model, parameters, error, done } = record;
  const { output, reasoning, usage } = record;
  return {
    id,
    title,
    createdAt,
    prompt: {
      systemPrompt,
      messages: [{ role: "user", parts: [{ type: "text", text: userPrompt }] }],
      responseSchema: "",
      googleSearchGrounding: false,
    },
    results: [
      {
        config: { id: `${id}-config`, model, ...parameters },
        status: error ? "error" : done ? "done" : "stopped",
        output,
        reasoning,
        usage,
        error: error ?? undefined,
        startedAt: createdAt,
        finishedAt: updatedAt,
      },
    ],
  };
}

const STORE = "runs";

/** One request to the kept runs, in a transaction of its own. */
export async function withAiConsoleRunStore<T>(
  mode: IDBTransactionMode,
  request: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const database = await openDatabase();
  try {
    return await new Promise<T>((resolve, reject) => {
      const transaction = database.transaction(STORE, mode);
      const asked = request(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(asked.result);
      transaction.onabort = () => reject(transaction.error ?? asked.error);
    });
  } finally {
    database.close();
  }
}

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open("KessaroAdminAIConsoleRuns", 1);
    opening.onupgradeneeded = () => {
      const database = opening.result;
      if (database.objectStoreNames.contains(STORE)) return;
      const store = database.createObjectStore(STORE, { keyPath: "id" });
      store.createIndex("createdAt", "createdAt");
      store.createIndex("systemPrompt", "systemPrompt");
    };
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error);
  });
}

const LARGEST_DRAFT_IMAGE = 300_000;

/** Characters of an encoded image in a kilobyte of it. */
const CHARACTERS_PER_KB = 1365;
export const toKilobytes = (numCharacters: number): number => Math.round(numCharacters / CHARACTERS_PER_KB);

/** As a draft is kept: large images would not fit where it lies. */
export function stripLargeDraftImages<Run extends Pick<AiConsoleRun, "prompt">>(
  run: Run,
  limit = LARGEST_DRAFT_IMAGE,
): Run {
  const strip = (part: MessagePart): MessagePart => {
    const size = encodedImageOf(part)?.length ?? 0;
    if (size <= limit) return part;
    const text = `[A pasted image of ${toKilobytes(size)} KB was too large to keep in the saved draft; paste it again.]`;
    return { type: "text", text };
  };
  const messages = run.prompt.messages.map((message) => ({ ...message, parts: message.parts.map(strip) }));
  return { ...run, prompt: { ...run.prompt, messages } };
}

function encodedImageOf(part: MessagePart): string | undefined {
  if (part.type === "image_data_string") return part.image_data_string;
  return part.type === "image_data" ? part.image_data.data : undefined;
}

/** Where the picture of a part can be seen. Nothing for a text. */
export function imageAddressOf(part: MessagePart): string | undefined {
  if (part.type === "image_url") return part.image_url.url;
  const encoded = encodedImageOf(part);
  return encoded === undefined || encoded.startsWith("data:") ? encoded : `data:image/png;base64,${encoded}`;
}
