const hues = ["blue", "orange", "green", "purple", "red", "yellow"];

/** The same colour for the same place, in the figure, the text and the list. */
export function colourOf(place: number): { ink: string; fill: string } {
  const hue = `var(--hue-${hues[place % hues.length]})`;
  return { ink: hue, fill: `color-mix(in srgb, ${hue} 12%, transparent)` };
}
