import { QueryClient, type QueryKey, type UseQueryOptions, type UseQueryResult, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useLatestRef } from "./use_latest_ref.ts";

/** A failure is shown at once, and coming back to the window is no reason to ask a backend again. */
const queryClient = new QueryClient({
  defaultOptions: { queries: { retry: false, refetchOnWindowFocus: false } },
});
queryClient.mount();

export interface AppQueryOptions<T> extends UseQueryOptions<T, Error, T, QueryKey> {
  onError?(error: Error): void;
}

/** What a backend answers. Components that ask with the same key share one request and its answer. */
function useAppQuery<T>({ onError, ...options }: AppQueryOptions<T>): UseQueryResult<T> {
  const result = useQuery(options, queryClient);
  const latest = useLatestRef(onError);
  useEffect(() => {
    if (result.error) latest.current?.(result.error);
  }, [result.error, latest]);
  return result;
}

/** Asks once while it is shown, and anew the next time. */
export function useQueryOncePerMount<T>(options: AppQueryOptions<T>): UseQueryResult<T> {
  return useAppQuery({ ...options, gcTime: 0, staleTime: Number.POSITIVE_INFINITY });
}
