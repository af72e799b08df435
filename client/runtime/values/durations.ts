export const ONE_MINUTE_MS = 60_000;
export const ONE_HOUR_MS = 60 * ONE_MINUTE_MS;
export const ONE_DAY_MS = 24 * ONE_HOUR_MS;

/**
 * For logs, not translated. In the format D, H, m and s stand for days, hours, minutes and seconds, doubled for two digits;
 * what stands in square brackets is written as it is.
 */
export function formatDuration(milliseconds: number, format = "D [d] H [hr] m [min] s [sec]"): string {
  const parts: Record<string, number> = {
    D: milliseconds / ONE_DAY_MS,
    H: (milliseconds % ONE_DAY_MS) / ONE_HOUR_MS,
    m: (milliseconds % ONE_HOUR_MS) / ONE_MINUTE_MS,
    s: (milliseconds % ONE_MINUTE_MS) / 1000,
  };
  return format.replace(
    /\[([^\]]*)]|DD?|HH?|mm?|ss?/g,
    (token, literal?: string) => literal ?? String(Math.trunc(parts[token[0]!]!)).padStart(token.length, "0"),
  );
}

/** "2m5s". Whole hours are left out. */
export function formatSecondsShort(seconds: number): string {
  return formatDuration(seconds * 1000, "m[m]s[s]");
}
