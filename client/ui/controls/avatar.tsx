/*
 * Draws a square with round corners for somebody, from the best that is known: a picture, else an
 * emoji, else a letter on a colour worked out from the name. The group puts several of these in an
 * overlapping row and passes its size on to each.
 */
import type { ReactElement } from "react";
import { sumOfNumbers } from "#client/runtime/values/numbers.ts";

const hues = ["blue", "green", "orange", "purple", "red"];

export interface AvatarProps {
  name: string;
  pictureUrl?: string;
  emoji?: string;
  size?: number;
}

/** The picture of a person or of a knowledge base, or the first letter of its name. */
export function Avatar({ name, pictureUrl, emoji, size = 20 }: AvatarProps): ReactElement {
  // The corners grow with the box up to 10 pixels: a size of 20 gives 6, and from 34 on it stays
  // at 10.
  const box = { width: size, height: size, borderRadius: Math.min(10, size * 0.3) };
  if (pictureUrl) return <img src={pictureUrl} alt={name} className="shrink-0 object-cover" style={box} />;
  if (emoji) {
    const fontSize = size * 0.8;
    return (
      <span
        aria-hidden
        className="grid shrink-0 select-none place-items-center leading-none"
        style={{ ...box, fontSize }}
      >
        {emoji}
      </span>
    );
  }
  // Spreading splits by code points, so a first character outside the basic plane is not cut in
  // half. A name that is empty or all blanks gives "?".
  const letter = [...name.trim()][0]?.toUpperCase() ?? "?";
  // The same name gets the same colour everywhere, without storing it. "Ab" is 65 + 98 = 163, and
  // 163 % 5 = 3 picks purple. Another order or number of hues would recolour people.
  const hue = hues[sumOfNumbers([...name].map((each) => each.codePointAt(0)!)) % hues.length];
  return (
    <span
      aria-hidden
      className="grid shrink-0 select-none place-items-center font-bold leading-none zq-clr-content-on-accent"
      style={{ ...box, fontSize: size * 0.6, backgroundColor: `var(--hue-${hue})` }}
    >
      {letter}
    </span>
  );
}

/** Several people in little room; those beyond `most` are only counted. */
export function AvatarGroup({
  people,
  most = 4,
  size = 24,
}: {
  /**
   * The id is the React key, so it has to be unique within the group.
   */
  people: readonly { id: string; name: string; pictureUrl?: string }[];
  most?: number;
  size?: number;
}): ReactElement {
  // The label names everybody, also those whom the row leaves out: of six people with `most` at 4,
  // four are drawn and "+2" follows.
  return (
    <span role="img" aria-label={people.map(({ name }) => name).join(", ")} className="inline-flex items-center">
      <span className="flex -space-x-1 *:ring-(--background-primary) *:ring-2">
        {people.slice(0, most).map(({ id, ...person }) => (
          <Avatar key={id} size={size} {...person} />
        ))}
      </span>
      {people.length > most && <span className="ms-1.5 text-sm zq-clr-content-tertiary">+{people.length - most}</span>}
    </span>
  );
}
