/*
 * Gives the gallery two samples of ReplyView: a whole reply with headings, nested lists, formulas,
 * a table, a quote, code and a blank, and a pair of short texts, one unfinished and one inline.
 */
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { ReplyView } from "./reply_view.tsx";

/**
 * Within the template literal a backslash is doubled and a backtick escaped, so \\Delta reaches
 * the view as \Delta.
 */
const reply = `## How the pump works
It moves ions **against** their gradient, which costs \`ATP\`. In each cycle

- three $Na^+$ leave the cell
- two $K^+$ come in
  1. first they bind
  2. then the pump turns

so one charge more leaves than enters:

$$\\Delta G = RT \\ln \\frac{c_1}{c_2} + zF\\,\\Delta\\psi$$

| ion | inside | outside |

|---|---|---|
| sodium | 12 mM | 145 mM |
| potassium | 140 mM | 4 mM |

> Ouabain stops the pump at once.

\`\`\`js
if (inside < outside) pump();
\`\`\`

The pump is in every {? kind of } cell. See [the chapter](https://example.org) or ![a figure](https://example.org/a.png).`;

export default {
  title: "Replies",
  samples: [
    {
      name: "What a model has written",
      show: () => (
        <div className="max-w-[640px] text-base">
          <ReplyView>{reply}</ReplyView>
        </div>
      ),
    },
    {
      name: "While it comes, and within a line",
      // The bold of the first text is left open on purpose: isGrowing makes ReplyView treat it as
      // begun.
      show: () => (
        <div className="flex flex-col gap-3 text-ui">
          <ReplyView isGrowing>{"The pump is **an enz"}</ReplyView>
          <p>
            Answer: <ReplyView inline>{"$x^2$ is *not* `2x`"}</ReplyView>
          </p>
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
