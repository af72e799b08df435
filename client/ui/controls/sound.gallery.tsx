/*
 * Defines a gallery page with three samples of the sound controls. Each sample is a component that
 * keeps in local state what a real caller would keep, and passes it down with the setters, so the
 * controls respond when used.
 */
import { useState } from "react";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { AudioLevelBars, AudioLevelIndicator } from "./audio_levels.tsx";
import { VideoScrubBar } from "./scrub_bar.tsx";
import { Slider } from "./slider.tsx";
import { SpeedChip, VolumeButton, VolumeSlider } from "./sound_controls.tsx";

export default {
  title: "Sound",
  samples: [
    { name: "Speed and volume", show: SpeedAndVolume },
    { name: "Levels of a microphone", show: Levels },
    { name: "Place in a film", show: Film },
  ],
} satisfies GalleryPage;

function SpeedAndVolume() {
  const [rate, setRate] = useState(1);
  const [volume, setVolume] = useState(0.6);
  // Kept apart from the volume, so that muting at 0.6 and unmuting brings back 0.6.
  const [isMuted, setMuted] = useState(false);
  return (
    <div className="flex items-center gap-4">
      <SpeedChip rate={rate} onChange={setRate} surface="gallery" />
      <VolumeButton
        volume={volume}
        isMuted={isMuted}
        onVolumeChange={(next) => {
          setVolume(next);
          // While muted, `VolumeButton` shows its slider at 0. Without this, moving that slider
          // would change the volume and still show 0.
          setMuted(false);
        }}
        onToggleMute={() => setMuted(!isMuted)}
        surface="gallery"
      />
      <VolumeSlider surface="gallery" volume={volume} onVolumeChange={setVolume} className="w-60" />
    </div>
  );
}

function Levels() {
  const [level, setLevel] = useState(0.5);
  // Stands in for a microphone: a level of 0.5 gives one amplitude of 0.175. The object is made
  // anew in each render, and `key={level}` below mounts a fresh indicator for each level.
  const tracker = { getWaveFormData: () => ({ amplitudes: [0.35 * level], isActive: true }) };
  return (
    <div className="flex items-center gap-6">
      <Slider min={0} max={1} step={0.05} value={level} onChange={setLevel} aria-label="Level" />
      <AudioLevelBars levels={[0.4, 0.8, 1, 0.7, 0.3].map((each) => each * level)} size={27} />
      <AudioLevelBars levels={[]} size={27} flatWhenSilent />
      <AudioLevelIndicator key={level} tracker={tracker} isPaused={false} />
      <AudioLevelIndicator tracker={tracker} isPaused />
    </div>
  );
}

function Film() {
  // The position follows `onSeek`, while the seekable part stays fixed at 0.7.
  const [fraction, setFraction] = useState(0.3);
  return <VideoScrubBar fraction={fraction} seekableFraction={0.7} onSeek={setFraction} />;
}
