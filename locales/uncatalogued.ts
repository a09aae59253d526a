// Texts that are in no catalogue: they stay English in every language.

import { clipEffectPresetLabels } from '../pages/model/clip-look'
import { clipTransitionLabels } from '../pages/model/clip-transition'
import type { LocaleTables } from './texts'

/**
 * `satisfies` demands all eight namespaces, hence the empty ones, yet keeps the exact names, from
 * which `TextKeyOf` and `TextKey` derive their paths. An annotation as `LocaleTables` would widen
 * them to any string, and a mistyped key would compile. A text added here is thereby a valid key
 * at once: `exportStatus.renderSpeed` within `editor`, or `editor.exportStatus.renderSpeed` in
 * full. Renaming one breaks the build wherever the old key is typed. `preset` and `transition`
 * take their names from the imported label tables. The checks in `catalog.test.ts` walk the
 * catalogue, not this table, so a malformed placeholder here passes them.
 */
export const uncatalogued = {
  common: {},
  launch: {
    recording: {
      appearance: 'Appearance',
      preparing: 'Preparing recording',
      preparingSubtitle: 'Opening the editor in a moment',
    },
    common: {
      loading: 'Refreshing...',
      light: 'Light',
      dark: 'Dark',
      system: 'System',
    },
  },
  editor: {
    arriving: {
      webcam: 'The camera of this recording is still being stored. You can edit meanwhile.',
      microphone: 'The narration of this recording is still being stored. You can edit meanwhile.',
      both: 'Camera and narration of this recording are still being stored. You can edit meanwhile.',
    },
    exportStatus: {
      waitingForRecording: 'Waiting until the whole recording is stored...',
      renderSpeed: 'Render speed {{fps}} FPS',
      timeLeft: '{{time}} left',
      previewPaused: 'The preview pauses until your file is rendered.',
      missingMedia: 'Could not be loaded and is missing: {{names}}',
      saving: 'Opening save dialog...',
      renderingAudio: 'Rendering audio {{percent}}%',
      muxingAndSaving: 'Muxing audio and saving file...',
      muxingAndSavingPercent: 'Muxing and saving {{percent}}%',
    },
    export: {
      notReady: 'No video loaded',
    },
    annotations: {
      noImage: 'No image',
      noArrow: 'No arrow data',
      alignment: 'Alignment',
      arrowDirectionOption: 'Arrow direction: {{direction}}',
      color: 'Color',
      customFonts: 'Custom Fonts',
      black: 'Black',
      white: 'White',
      customColor: 'Custom Color',
      hexCode: 'Hex code',
      imageUploadErrorDescription: 'The chosen file is of another type.',
      imageUploadFailed: 'Could not read that image',
      imageUploadFailedDescription: 'The file may be damaged. Please choose another one.',
    },
    presets: {
      errors: {
        nameRequired: 'Enter a preset name.',
        duplicateName: 'A preset with that name already exists.',
        saveFailed: 'Could not save that preset. Check your browser storage settings and try again.',
        deleteFailed: 'Could not delete that preset. Check your browser storage settings and try again.',
      },
      toasts: {
        saved: 'Saved preset "{{name}}"',
        applied: 'Applied preset "{{name}}"',
        deleted: 'Deleted preset "{{name}}"',
      },
      open: 'Open presets',
      label: 'Presets',
      saveCurrentAs: 'Save current preset as',
      namePlaceholder: 'Preset name',
      savedList: 'Saved presets',
      empty: 'No presets yet.',
      deleteAriaLabel: 'Delete preset {{name}}',
    },
    project: {
      renameTitle: 'Rename project',
      renameInput: 'Project name',
      projects: 'Open projects',
    },
    clipLook: {
      appliedToCuts: 'Transition added to {{count}} cuts',
    },
    theme: {
      appearance: 'Appearance',
      light: 'Light',
      dark: 'Dark',
      system: 'System',
    },
    loadingVideo: 'Loading video...',
    toolbar: {
      addSpeedPoint: 'Add speed point (retime) at playhead',
      deleteClip: 'Delete selected clip (cut it out, ripple the rest) — Delete/Backspace',
      deleteClipName: 'Delete selected clip',
    },
  },
  timeline: {},
  settings: {
    export: {
      qualityTitle: 'Quality',
      encodingTitle: 'Encoding',
      encoding: {
        fast: 'Fast',
        balanced: 'Balanced',
        quality: 'Quality',
      },
    },
    audio: {
      narrationOn: 'Narration voice on',
      narrationMuted: 'Narration muted',
      muteNarration: 'Mute narration',
      unmuteNarration: 'Unmute narration',
    },
    background: {
      uploadCustomVideo: 'Upload Video',
      video: 'Video',
    },
    effects: {
      exportBlurLocked: 'Export blur is fixed for this build.',
      cursorOverlayUnavailable: 'Cursor overlay is unavailable for this recording because the captured video already contains the system cursor.',
      paddingAdvancedShow: 'Show advanced padding controls',
      paddingAdvancedHide: 'Hide advanced padding controls',
      paddingAdvanced: 'Advanced',
      webcamPosition: 'Position',
      webcamCustomPosition: 'Custom position',
      classicZoom: 'Classic Animation',
      webcamHorizontal: 'Horizontal',
      webcamVertical: 'Vertical',
      webcamMargin: 'Margin',
    },
    captions: {
      selectModel: 'Select Model',
      generatingStatus: 'Generating captions. This can take a moment.',
    },
    clipLook: {
      noVideo: 'Load or record a video to give it a look or a transition.',
      applyingTo: 'Applying to',
      targetWholeVideo: 'Whole video',
      targetOneClip: 'One clip',
      targetClipHint: 'Click a clip on the timeline',
      look: 'Look',
      reset: 'Reset',
      transitionIn: 'Transition in',
      transitionNone: 'None',
      duration: 'Duration',
      applyToCuts: 'Use on all {{count}} cuts',
      boundaryWholeVideo: 'Opens the video and every one of its {{count}} cuts',
      boundaryWholeVideoStart: 'Plays as the video starts',
      boundaryStart: 'Plays as the video starts',
      boundaryCut: 'From the previous clip · a cut',
      boundarySpeed: 'From the previous clip · same footage, new speed',
      mixed: 'Mixed',
      brightness: 'Brightness',
      contrast: 'Contrast',
      saturation: 'Saturation',
      blur: 'Blur',
      preset: clipEffectPresetLabels,
      transition: clipTransitionLabels,
    },
    sections: {
      effects: 'Effects',
      settings: 'Settings',
    },
    zoom: {
      multiSelected: '{{count}} zooms selected — depth and mode apply to all of them',
      focusMode: 'Focus',
      applyDepthToAll: 'Apply this depth to all {{count}} zooms',
      globalSettings: 'Animation',
    },
  },
  dialogs: {
    addFont: {
      alreadyAdded: 'This font has already been added.',
    },
    shortcutsConfig: {
      saveFailed: 'Keyboard shortcuts could not be saved. Please try again.',
    },
  },
  shortcuts: {},
  extensions: {},
} satisfies LocaleTables
