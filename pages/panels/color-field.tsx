/** A colour by the page engine's own picker. */
export const ColorField = ({ label, value, onChange }: { label: string; value: string; onChange: (color: string) => void }) => (
  <label className="flex h-10 items-center justify-between rounded-[10px] bg-muted px-3.5 transition-colors hover:bg-border">
    {label}
    <span className="flex items-center gap-2 text-muted-foreground uppercase tabular">
      {value}
      <input
        type="color"
        aria-label={label}
        value={value}
        className="size-5 cursor-pointer appearance-none overflow-hidden rounded-md border-0 p-0 ring-1 ring-foreground/15 [&::-webkit-color-swatch]:border-0 [&::-webkit-color-swatch-wrapper]:p-0"
        onChange={(event) => onChange(event.target.value)}
      />
    </span>
  </label>
)
