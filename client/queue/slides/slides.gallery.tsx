/*
 * Gives the gallery a sample of a slide between cards, with a picture, a text and two actions.
 */
import type { GalleryPage } from "#client/ui/gallery/sample.ts";
import { TrophyIcon } from "#client/ui/icons/icons.ts";
import { QueueSlide, SlidePicture } from "./queue_slide.tsx";

/**
 * The sample has no queue behind it, so its buttons do nothing.
 */
const run = () => {};

export default {
  title: "Practice",
  samples: [
    {
      name: "A slide between cards",
      show: () => (
        <QueueSlide
          picture={<SlidePicture of={TrophyIcon} isSuccess />}
          title="Today's goal is reached"
          text="You practised 24 cards. 6 more are due."
          onContinue={{ label: "Keep going", run }}
          onStop={{ label: "Stop for today", run }}
        />
      ),
    },
  ],
} satisfies GalleryPage;
