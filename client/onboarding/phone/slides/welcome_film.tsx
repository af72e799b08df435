/*
 * Plays four captioned scenes in a row, either by a timer or led by a voice. The scene index is
 * the one thing both ways share: it picks the picture and the caption and fills the bars below.
 * While sound is on the timer rests, and the reader's callbacks move the index instead. Leaving
 * the page stops the voice.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { AudioMutedIcon, TextToSpeechIcon, TrophyIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { Badge, CardSketch, OutlineLine, Paper, Stage } from "../pictures/sketch_parts.tsx";
import { FeatureIconRow } from "./benefits.tsx";
import { OnboardingSlideTitle, Picture } from "./slide_parts.tsx";

/**
 * The order is that of the film, and the same order is given to the reader. The texts are
 * translated where they are used. They also serve as keys of the progress bars, so no two may be
 * equal.
 */
const scenes: readonly { text: string; picture: ReactNode }[] = [
  {
    text: "Write down what you want to know.",
    picture: (
      <Paper className="flex flex-col gap-3 p-5">
        <span className="font-semibold text-xl">The moon</span>
        <OutlineLine>Circles the earth</OutlineLine>
        <OutlineLine depth={1}>Once in 27 days</OutlineLine>
        <OutlineLine>Pulls at the sea</OutlineLine>
      </Paper>
    ),
  },
  {
    text: "Every line can become a flashcard.",
    picture: <CardSketch question="How long does the moon take around the earth?" answer="27 days" />,
  },
  {
    text: "It comes back just before you forget it.",
    picture: (
      <div className="flex items-start justify-between">
        {["Today", "3 days", "2 weeks", "3 months"].map((time, index) => (
          <Paper key={time} className="px-2.5 py-4 font-medium text-ui" style={{ marginTop: index * 14 }}>
            {time}
          </Paper>
        ))}
      </div>
    ),
  },
  {
    text: "And on the day of the exam you know it.",
    picture: (
      <Paper className="flex items-center gap-4 self-center p-5 pe-7">
        <Badge icon={TrophyIcon} hue="yellow" size={64} />
        <b className="text-3xl">A+</b>
      </Paper>
    ),
  },
];

/**
 * Four scenes need three changes, so the silent film reaches its last picture after 3 * 3500 =
 * 10500 ms.
 */
const SCENE_MS = 3500;
/**
 * Reading is started and stopped under this same key.
 */
const FILM = "welcomeFilm";

/** A short film, silent at first. With sound the voice leads from scene to scene. */
export function WelcomeVideoStep(): ReactElement {
  const { isPreview, recordOnboardingButtonClick } = useOnboardingStep();
  const [scene, setScene] = useState(0);
  const [isHeard, setHeard] = useState(false);
  useEffect(() => {
    // The film stays on its last scene rather than starting over. This check also keeps scene + 1
    // within the list.
    if (isPreview || isHeard || scene === scenes.length - 1) return;
    // One timer for one change: the new scene runs the effect again, which sets the next.
    const timer = setTimeout(() => setScene(scene + 1), SCENE_MS);
    return () => clearTimeout(timer);
  }, [isPreview, isHeard, scene]);
  // Without this the voice could go on after the page is gone.
  useEffect(() => () => readingAloud().stop(FILM), []);

  const toggleAudio = async () => {
    recordOnboardingButtonClick({
      button: "Toggle Audio",
      specificTrackable: "ClickedWelcomeVideoToggleAudio_MobileV2",
    });
    // In a preview the click has been recorded by now, but no sound starts.
    if (isPreview) return;
    if (isHeard) readingAloud().stop(FILM);
    else if (!(await readingAloud().canRead())) return;
    // isHeard keeps the value from the render of the click, even after this call. So the next line
    // still means "it was on", and ends here after a stop.
    setHeard(!isHeard);
    if (isHeard) return;
    readingAloud().read({
      key: FILM,
      about: "no note",
      label: translate("Welcome to Kessaro"),
      texts: scenes.map(({ text }) => translate(text)),
      onText: setScene,
      // Once the voice is done the timer may run again, which matters only if the film is not on
      // its last scene.
      onDone: () => setHeard(false),
    });
  };

  // The picture has the scene as its key, so each scene mounts anew and plays its entrance
  // animation.
  return (
    <div className="flex flex-col gap-6 text-center">
      <OnboardingSlideTitle text="Welcome to Kessaro" />
      <Stage className="h-[400px] text-start">
        <IconButton
          icon={isHeard ? TextToSpeechIcon : AudioMutedIcon}
          size="large"
          label={isHeard ? translate("Turn sound off") : translate("Turn sound on")}
          className="self-end"
          onClick={() => void toggleAudio()}
        />
        <Picture key={scene} className="my-auto flex flex-col animate-appear">
          {scenes[scene]!.picture}
        </Picture>
        <p className="min-h-12 text-balance text-center font-medium text-lg leading-6">
          {translate(scenes[scene]!.text)}
        </p>
        <div aria-hidden className="flex gap-1.5">
          {scenes.map(({ text }, index) => (
            <span
              key={text}
              className={`h-1 flex-1 rounded-full ${index <= scene ? "bg-(--content-accent)" : "bg-(--border-strong)"}`}
            />
          ))}
        </div>
      </Stage>
      <FeatureIconRow />
    </div>
  );
}
