/** A time of day as "HH:mm", from what people and models write: "9:00", "9.30", "2 pm", "14h". Null for anything else. */
export function normalizeTime(text: string | null | undefined): string | null {
  const match = /^(\d{1,2})(?:\s*[:.h]\s*(\d{2})?)?(?::\d{2})?\s*([ap])?\.?\s*(?:m\.?)?$/i.exec(text?.trim() ?? "");
  if (!match) return null;
  const [, hourText, minutes = "00", half] = match;
  let hour = Number(hourText);
  if (half) {
    if (hour < 1 || hour > 12) return null;
    hour = (hour % 12) + (half.toLowerCase() === "p" ? 12 : 0);
  }
  return hour < 24 && Number(minutes) < 60 ? `${String(hour).padStart(2, "0")}:${minutes}` : null;
}

/** An end counts only after a beginning. */
export function endAfter(start: string | null, end: string | null | undefined): string | null {
  const normal = normalizeTime(end);
  return start && normal && normal > start ? normal : null;
}
