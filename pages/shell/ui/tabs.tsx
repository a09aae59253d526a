/*
 * Styles the three parts of Radix tabs. They have to stand inside a `Tabs.Root`, which holds the
 * active tab and links a trigger to the panel with the same `value`.
 */
import { Tabs } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classes } from './classes'

export function TabsList({ className, ...rest }: ComponentProps<typeof Tabs.List>) {
  return <Tabs.List className={classes('inline-flex items-center gap-0.5 rounded-lg bg-muted p-0.5', className)} {...rest} />
}
TabsList.displayName = Tabs.List.displayName

/**
 * The raised look hangs on the `data-state` that Radix sets, so no prop is needed for it.
 */
export function TabsTrigger({ className, ...rest }: ComponentProps<typeof Tabs.Trigger>) {
  return (
    <Tabs.Trigger
      className={classes(
        'inline-flex h-7 items-center justify-center gap-1.5 rounded-md px-3 font-medium whitespace-nowrap text-muted-foreground transition-colors',
        'hover:text-foreground disabled:pointer-events-none disabled:opacity-50',
        'data-[state=active]:bg-surface data-[state=active]:text-foreground data-[state=active]:shadow-low dark:data-[state=active]:bg-border-strong/60',
        className,
      )}
      {...rest}
    />
  )
}
TabsTrigger.displayName = Tabs.Trigger.displayName

/**
 * Radix takes the children of an inactive panel out of the page unless `forceMount` is set, so
 * state kept inside them is lost on a change of tab.
 */
export function TabsContent({ className, ...rest }: ComponentProps<typeof Tabs.Content>) {
  return <Tabs.Content className={classes('mt-3 outline-offset-4', className)} {...rest} />
}
TabsContent.displayName = Tabs.Content.displayName
