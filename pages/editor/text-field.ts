const textFields = 'input:not([type=checkbox],[type=radio],[type=range],[type=color],[type=button],[type=submit]),textarea,select'

/** Whether keys pressed here write a text or choose from a list. */
export const isTextField = (target: Element) => target.matches(textFields) || (target as HTMLElement).isContentEditable
