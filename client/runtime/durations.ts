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

/** "61:05", as a stopwatch shows it. */
export function minutesAndSeconds(wholeSeconds: number): string {
  const seconds = Math.max(0, wholeSeconds);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** "05:41" or "1:02:03", as players show a time. */
export function formatRecordingClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const [hours, minutes, rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  const two = (value: number) => String(value).padStart(2, "0");
  return hours > 0 ? `${hours}:${two(minutes)}:${two(rest)}` : `${two(minutes)}:${two(rest)}`;
}
