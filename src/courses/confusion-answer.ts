import { keyOf } from '../engine/items.ts'
import { exampleLookupVariants } from '../engine/word-forms.ts'
import type { ConfusionQuestion } from '../study/confusions.ts'

/**
 * The word of the group that is the right answer, as it stands or as one of its forms: “carried out” is “carry out”. What could be several
 * is the one that no wrong option is: beside “cloth”, “clothes” are clothes, and beside “founded”, “found” is “find”.
 */
export function memberOf({ group, options, acceptedAnswers: [answer] }: Pick<ConfusionQuestion, 'group' | 'options' | 'acceptedAnswers'>) {
  const membersAs = (option: string) => {
    const [first, ...rest] = option.split(' ')
    const forms = [option, ...exampleLookupVariants(first).map(word => [word, ...rest].join(' '))].map(keyOf)
    return group.words.filter(({ word }) => forms.includes(keyOf(word)))
  }
  const members = membersAs(answer)
  const wrong = options.filter(option => option !== answer).flatMap(membersAs)
  return members.find(member => !wrong.includes(member)) ?? members[0]
}
