/*
 * Renders the page that a visitor sees at a landing address: the title and sentence handed in, a
 * button that opens the sign-up popup, three fixed points, and the upload in between where the
 * caller asks for it. It holds no state of its own and chooses no text by address.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { LayersIcon, LinkV2Icon, NotesIcon } from "#client/ui/icons/icons.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { Env } from "#libs/shared/env.ts";
import { HomePageUpload } from "./home_page_upload.tsx";
import type { LandingText } from "./landing_pages.ts";

interface LandingPageProps extends LandingText {
  /** Whoever has something to learn may begin with it here. */
  hasUpload: boolean;
}

export function LandingPage({ title, sentence, hasUpload }: LandingPageProps): ReactElement {
  // Built at each render, so that translate runs then and not when the module loads. Each text is
  // also the key of its list item, and has to differ from the others.
  const points = [
    { icon: NotesIcon, text: translate("Write outlines, quickly and without a mouse.") },
    { icon: LinkV2Icon, text: translate("Connect what belongs together.") },
    { icon: LayersIcon, text: translate("Practice a few minutes a day, and keep it.") },
  ];
  // Staging and preview deployments carry a robots tag, which asks search engines to leave them
  // out of their results.
  return (
    <main className="h-full overflow-y-auto px-6">
      {(Env.deploy.isStaging || Env.deploy.isPreview) && <meta name="robots" content="noindex" />}
      <div className="mx-auto flex min-h-full max-w-[760px] flex-col items-center justify-center gap-10 py-16 text-center">
        <div>
          <h1 className="text-balance font-bold text-3xl">{title}</h1>
          <p className="mt-3 text-balance text-lg zq-clr-content-secondary">{sentence}</p>
        </div>
        <Button kind="primary" size="large" onClick={() => openSignUpPopup({ source: "LandingPage" })}>
          {translate("Begin")}
        </Button>
        {hasUpload && <HomePageUpload />}
        <ul className="grid w-full grid-cols-3 gap-6 text-ui zq-clr-content-secondary max-sm:grid-cols-1">
          {points.map(({ icon: PointIcon, text }) => (
            <li key={text} className="flex flex-col items-center gap-2 text-balance">
              <PointIcon size={20} className="zq-clr-content-accent" />
              {text}
            </li>
          ))}
        </ul>
      </div>
    </main>
  );
}
