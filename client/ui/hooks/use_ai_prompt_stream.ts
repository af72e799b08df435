/*
 * Lets components follow the answer of a prompt as it grows. The hook turns the question into a
 * key, and its effect joins the stream under that key in `streams` or starts one. The stream keeps
 * the latest text and passes it to its listeners at intervals, and once more at the end. An entry
 * leaves the map when its call ends or its last listener goes, and the latter aborts the call.
 */
import { useEffect, useState } from "react";
import type { AiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { PromptCall } from "#client/ai_calls/calls/prompt_runner.ts";
import { useLatestRef } from "./use_latest_ref.ts";

export interface PromptStreamOptions extends Omit<PromptCall, "signal" | "onMessage"> {
  /** Nothing is asked while it is false. */
  shouldRun: boolean;
  onSuccess?(): void;
}

export interface PromptStream {
  /** So far. */
  text: string;
  /**
   * Also true after a failure; `error` is then set, and `text` keeps what had come.
   */
  done: boolean;
  error?: AiCallError;
}

const REDRAW_MS = 100;
const nothingYet: PromptStream = { text: "", done: false };

/** In a view: what a prompt writes, while it comes. Equal calls that are under way are one, and it ends with the last view of it. */
export function useAIPromptStream(options: PromptStreamOptions): PromptStream & { askAgain(): void } {
  const { shouldRun, promptName, promptVersion, args, modelType, bucket, dontReadCache } = options;
  // Callers make their arguments anew at each render. Only other contents are another question.
  const key = JSON.stringify([promptName, promptVersion, args, modelType, bucket, dontReadCache]);
  const latest = useLatestRef(options);
  // The key is kept with the text, so that the first render after a change of question shows
  // nothing instead of the old answer.
  const [shown, setShown] = useState({ key, stream: nothingYet });
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks the same
  useEffect(() => {
    if (!shouldRun) return;
    // Asking again keeps the key, so the old text has to be cleared here.
    setShown({ key, stream: nothingYet });
    return followStream(key, latest.current, (stream) => {
      setShown({ key, stream });
      if (stream.done && !stream.error) latest.current.onSuccess?.();
    });
  }, [key, shouldRun, latest, attempt]);
  // While another view follows the same running call, `askAgain` only joins that call again.
  return { ...(shown.key === key ? shown.stream : nothingYet), askAgain: () => setAttempt(attempt + 1) };
}

interface SharedStream {
  latest: PromptStream;
  listeners: Set<(stream: PromptStream) => void>;
  controller: AbortController;
}

const streams = new Map<string, SharedStream>();

function followStream(key: string, call: PromptCall, listener: (stream: PromptStream) => void): () => void {
  const stream = streams.get(key) ?? startStream(key, call);
  stream.listeners.add(listener);
  // A view that joins late gets the text so far without waiting for the next message.
  if (stream.latest.text) listener(stream.latest);
  return () => {
    stream.listeners.delete(listener);
    // The stream may have ended and a new one may stand under the same key. That one belongs to
    // other views and must go on.
    if (stream.listeners.size > 0 || streams.get(key) !== stream) return;
    streams.delete(key);
    stream.controller.abort();
  };
}

function startStream(key: string, call: PromptCall): SharedStream {
  const stream: SharedStream = { latest: nothingYet, listeners: new Set(), controller: new AbortController() };
  streams.set(key, stream);
  const tell = () => {
    for (const listener of [...stream.listeners]) listener(stream.latest);
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onMessage = ({ output }: { output: string }) => {
    stream.latest = { text: output, done: false };
    // The first message starts the timer and later ones only replace the text: messages at 0, 30
    // and 80 ms give one redraw at 100, with the third text.
    timer ??= setTimeout(() => {
      timer = undefined;
      tell();
    }, REDRAW_MS);
  };
  const run = async () => {
    const { runAIPromptCallAsync } = await import("#client/ai_calls/calls/prompt_runner.ts");
    const { signal } = stream.controller;
    try {
      const { output } = await runAIPromptCallAsync({ ...call, signal, onMessage });
      stream.latest = { text: output, done: true };
    } catch (error) {
      // What has come stays.
      stream.latest = { text: stream.latest.text, done: true, error: error as AiCallError };
    }
    // A waiting redraw would tell the finished stream a second time, and `onSuccess` would run
    // twice.
    clearTimeout(timer);
    if (streams.get(key) === stream) streams.delete(key);
    if (!signal.aborted) tell();
  };
  // The import inside makes `run` wait, so the first listener is added before anything is told.
  void run();
  return stream;
}
