import { useEffect, useRef, useState } from "react";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** Asks the backend as the signed-in member of staff. Resolves to what it answers; a refusal rejects with its reason. */
export function adminPost<T = any>(path: string, body: object = {}): Promise<T> {
  return callServerApi<T>(path, { method: "POST", data: body });
}

/** The records of a list in an answer. What is none, or stands in place of the list, counts as missing. */
export function listOf<T extends object>(value: unknown): readonly T[] {
  return Array.isArray(value) ? (value as T[]).filter(isObjectLike) : [];
}

/** The same for a list of texts. */
export function textsOf(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((each) => typeof each === "string") : [];
}

/** A figure of an answer: nothing when there is something else in its place. */
export function figureOf(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}

export interface AdminLoad<T> {
  /** "notLoaded" shows a button that loads. */
  state: "notLoaded" | "loading" | "loaded" | "failed";
  data?: T;
  error?: unknown;
  load(): Promise<void>;
}

/** What a section shows once somebody asks for it. A second press asks again, and the answer that comes last counts. */
export function useAdminLoad<T>(request: () => Promise<T>): AdminLoad<T> {
  const [shown, setShown] = useState<Omit<AdminLoad<T>, "load">>({ state: "notLoaded" });
  return {
    ...shown,
    async load() {
      setShown((before) => ({ ...before, state: "loading" }));
      try {
        setShown({ state: "loaded", data: await request() });
      } catch (error) {
        toast.error("Server error", { id: "adminServerError" });
        setShown((before) => ({ ...before, state: "failed", error }));
      }
    },
  };
}

/** The same for what a screen asks for once, when it opens. */
export function useAdminLoadOnOpen<T>(request: () => Promise<T>): AdminLoad<T> {
  const loading = useAdminLoad(request);
  const hasBegun = useRef(false);
  useEffect(() => {
    if (hasBegun.current) return;
    hasBegun.current = true;
    void loading.load();
  });
  return loading.state === "notLoaded" ? { ...loading, state: "loading" } : loading;
}
