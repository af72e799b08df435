/*
 * Describes a gallery page as data: a title and named samples, each with a `show` function that
 * builds its elements out of components from here and neighbouring folders. Loading the module
 * makes no elements, as they come into being when `show` is called. The samples keep no state of
 * their own, so one can be changed without regard to the others.
 */
import { AvatarGroup } from "../controls/avatar.tsx";
import { LabeledButton } from "../controls/labeled_button.tsx";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { emojiAssetUrl } from "../illustrations/emoji_assets.ts";
import { SmallTextButton, StatusRow } from "../registries/status_rows.tsx";
import { resolveColor } from "../theme/color_palette.ts";
import { VerticalDivider } from "./divider.tsx";
import { CorsImage, diagonalStrokeSvg } from "./image.tsx";
import { CenteredCallout, CenteredErrorBlock, Spacer } from "./notices.tsx";
import {
  DirectionChevronLabel,
  GradientText,
  InlineMarkdownText,
  PageHeading,
  PulsatingDot,
  QuoteBlock,
  SectionHeading,
  ShortcutKeyChip,
  StatChip,
  SubHeading,
} from "./text.tsx";

/**
 * The name is the id too, so a name listed twice would give two people one id.
 */
const people = ["Ada", "Bo", "Chen", "Dara", "Emil", "Fay"].map((name) => ({ id: name, name }));

export default {
  title: "Text and blocks",
  samples: [
    {
      name: "Headings and text",
      show: () => (
        <div className="grid grid-cols-2 items-center gap-6">
          <div>
            <PageHeading>Your week</PageHeading>
            <SubHeading>Five days of practice in a row</SubHeading>
            <Spacer h="h-4" />
            <SectionHeading>
              <GradientText linearGradient="linear-gradient(90deg, var(--hue-blue), var(--hue-purple))">
                What comes next
              </GradientText>
            </SectionHeading>
            <InlineMarkdownText text="Type" /> <ShortcutKeyChip>{">>"}</ShortcutKeyChip> to make a card.
          </div>
          <QuoteBlock attribution="A student of medicine">
            What I wrote down in spring, I still knew in autumn.
          </QuoteBlock>
        </div>
      ),
    },
    {
      name: "Small things",
      // Until the folder picture has loaded or failed, `ImageWithLoader` swaps `size-6` for a
      // one-pixel box and shows a spinner beside it.
      show: () => (
        <div className="flex flex-wrap items-center gap-4 text-ui">
          <StatChip label="Cards" value="1,284" />
          <VerticalDivider />
          <DirectionChevronLabel direction="up">Edited</DirectionChevronLabel>
          <span>
            Recording
            <PulsatingDot />
          </span>
          <AvatarGroup people={people} />
          <CorsImage src={emojiAssetUrl("folder-blue-filled")} alt="A folder" className="size-6" />
          <LabeledButton label="Backups" buttonText="Open folder" tooltip="One is made every day" />
        </div>
      ),
    },
    {
      name: "In place of content",
      // The error block brings `my-4` of its own, which `*:my-0` clears so that both boxes fill
      // their cells alike. Without `reportable` it has no report button.
      show: () => (
        <div className="grid grid-cols-2 gap-6 *:my-0 *:rounded-md *:border *:p-2">
          <CenteredCallout label="Nothing to import">This file holds no notes.</CenteredCallout>
          <CenteredErrorBlock error="The page could not be read." />
        </div>
      ),
    },
    {
      name: "Status row",
      show: () => (
        <StatusRow title="Index" actions={<SmallTextButton>Rebuild</SmallTextButton>}>
          <span>1,284 notes</span>
          <span>up to date</span>
        </StatusRow>
      ),
    },
    {
      name: "Colors that data names",
      // Five hues times four shades make 20 swatches, from "gray10", "gray30" to "red80", and each
      // name is also the key, so it must stay unique. The stroke's SVG comes percent-encoded: the
      // `#` of "#888" cannot begin a fragment, nor can its double quotes end the `url("…")`.
      show: () => (
        <div className="flex flex-wrap gap-1 *:size-5 *:rounded-xs">
          <span
            className="border bg-center bg-no-repeat"
            style={{ backgroundImage: `url("data:image/svg+xml,${diagonalStrokeSvg("#888")}")` }}
          />
          {["gray", "blue", "green", "yellow", "red"]
            .flatMap((hue) => [10, 30, 60, 80].map((shade) => `${hue}${shade}`))
            .map((name) => (
              <span key={name} title={name} style={{ background: resolveColor(name) }} />
            ))}
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
