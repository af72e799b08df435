/** "61:05", as a stopwatch shows it. */
export function minutesAndSeconds(wholeSeconds: number): string {
  const seconds = Math.max(0, wholeSeconds);
  // Minutes are not carried into hours: 3665 gives 61 and 5, so "61:05".
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** "05:41" or "1:02:03", as players show a time. */
export function formatRecordingClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  // 3723 gives 1, 62 % 60 = 2 and 3, so "1:02:03"; 341 has no full hour and gives "05:41".
  const [hours, minutes, rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  const two = (value: number) => String(value).padStart(2, "0");
  return hours > 0 ? `${hours}:${two(minutes)}:${two(rest)}` : `${two(minutes)}:${two(rest)}`;
}
