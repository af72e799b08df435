/** The pictures of the first steps, by the names of their files. Most lines are Lucide's, as in `icons/`. */
const drawings: Readonly<Record<string, readonly [colour: string, lines: string]>> = {
  "goals/brain": [
    "#8a5cf0",
    "M12 5a3 3 0 1 0-5.997.125 4 4 0 0 0-2.526 5.77 4 4 0 0 0 .556 6.588A4 4 0 1 0 12 18zM12 5a3 3 0 1 1 5.997.125 4 4 0 0 1 2.526 5.77 4 4 0 0 1-.556 6.588A4 4 0 1 1 12 18z",
  ],
  "goals/efficient": ["#e8a913", "M13 2 3 14h9l-1 8 10-12h-9z"],
  "goals/higher_grades": ["#1fa06c", "M16 7h6v6M22 7l-8.5 8.5-5-5L2 17"],
  "goals/notes": ["#3b76f0", "M6 3h9l4 4v14H6zM9 11h7M9 15h7M15 3v4h4"],
  "user_types/college": ["#3b76f0", "M2 10l10-5 10 5-10 5zM22 10v6M6 12.5V16c0 1.7 2.7 3 6 3s6-1.3 6-3v-3.5"],
  "user_types/graduate": [
    "#8a5cf0",
    "M6 18h8M3 22h18M14 22a7 7 0 1 0 0-14h-1M9 14h2M9 12a2 2 0 0 1-2-2V6h6v4a2 2 0 0 1-2 2zM12 6V3a1 1 0 0 0-1-1H9a1 1 0 0 0-1 1v3",
  ],
  "user_types/high_school": [
    "#1fa06c",
    "M4 10a4 4 0 0 1 4-4h8a4 4 0 0 1 4 4v10a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2zM8 10h8M8 18h8M8 22v-6a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v6M9 6V4a2 2 0 0 1 2-2h2a2 2 0 0 1 2 2v2",
  ],
  "user_types/med_student": [
    "#e2524a",
    "M11 2v2M5 2v2M5 3H4a2 2 0 0 0-2 2v4a6 6 0 0 0 12 0V5a2 2 0 0 0-2-2h-1M8 15a6 6 0 0 0 12 0v-3M18 10a2 2 0 1 0 4 0 2 2 0 1 0-4 0",
  ],
  "user_types/other": ["#8a8a9c", "M2 12a10 10 0 1 0 20 0 10 10 0 1 0-20 0M8 14s1.5 2 4 2 4-2 4-2M9 9h.01M15 9h.01"],
  "user_types/professional": [
    "#e8a913",
    "M8 20V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v16M4 6h16a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2z",
  ],
  "user_types/teacher": ["#3b76f0", "M2 3h20M21 3v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V3M7 21l5-5 5 5"],
};

/**
 * The keys keep their slash, as in "goals/brain", and have no extension; whoever writes or serves
 * the files has to add it.
 */
export function drawOnboardingPictures(): Map<string, string> {
  // The lines are drawn on a grid of 24. The view box adds 6 on each side, from −6 to 30, so the
  // drawing takes two thirds of the width and the rounded tile fills the rest. The tile is a tint
  // of the same colour and must switch off the stroke it would inherit from the root, while the
  // root's "none" fill keeps closed lines from being filled in.
  const draw = (colour: string, lines: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-6 -6 36 36" fill="none" stroke="${colour}" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round"><rect x="-6" y="-6" width="36" height="36" rx="9" fill="${colour}" fill-opacity=".1" stroke="none"/><path d="${lines}"/></svg>`;
  // Spreading hands over the pair by position, so the colour has to come first in each entry of
  // `drawings`.
  return new Map(Object.entries(drawings).map(([name, drawing]) => [name, draw(...drawing)]));
}
